/*
 * Stores chat images in one folder, named after a hash of their bytes, with a JSON index that
 * describes them. The index is read once, on first need, into a map that all later calls share.
 * Saves and deletions go through one queue, change that map and then rewrite the whole index;
 * lookups read the map without queueing. A reference from a message is completed from the map, and
 * the file itself decides whether the image counts as ready or missing.
 */
import { createHash } from 'node:crypto';
import { access, mkdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { ImageAttachmentRef } from '@tovrel/shared/chat/agentEvents.ts';
import type { SaveImageAttachmentPayload } from '@tovrel/shared/chat/imageAttachments.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { closeToOthers } from '../../../util/disk/closeToOthers.ts';
import { detectFileKind, detectImageMime } from '../../../util/disk/fileKinds.ts';
import { writeWholeFile } from '../../../util/disk/writeWholeFile.ts';
import { present } from '../../../util/present.ts';

const log = logger('ImageAttachmentService');

const FOLDER_NAME = 'image_attachments';
const INDEX_FILE_NAME = 'index.json';
const DEFAULT_FILE_NAME = 'upload.png';

const EXTENSION_BY_MIME: ReadonlyMap<string, string> = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
]);
/**
 * ".jpeg" is accepted as a file's own extension, though the table above would choose ".jpg" for
 * the same type.
 */
const IMAGE_EXTENSIONS: ReadonlySet<string> = new Set([...EXTENSION_BY_MIME.values(), '.jpeg']);

export interface ImageAttachmentRecord {
  attachmentId: string;
  /**
   * Absolute while in memory. On reading the index only the last part is kept and joined to the
   * present folder.
   */
  filePath: string;
  fileName: string;
  mimeType: string;
  sizeBytes: number;
  sha256: string;
  /** Milliseconds since the epoch. */
  createdAt: number;
  /** The latest save of the same content. */
  updatedAt: number;
}

/** Keeps the images of chat messages, once for each content. */
export class ImageAttachmentService {
  readonly #folder: string;
  /**
   * Undefined until first needed and again after a failed read. The map inside is changed in
   * place, so lookups see a new record even before the index is written, but changes made to the
   * index file by others go unnoticed.
   */
  #records: Promise<Map<string, ImageAttachmentRecord>> | undefined;
  /** Saves take turns, so that every written index names all images before it. */
  readonly #saves = new TurnQueue();

  constructor(dataDirectory: string) {
    this.#folder = join(dataDirectory, FOLDER_NAME);
  }

  async saveImageAttachment(payload: SaveImageAttachmentPayload): Promise<ImageAttachmentRef> {
    // Decoding comes before the queue, so an empty payload is rejected without taking a turn.
    const bytes = decodeImageData(payload.dataBase64);
    const { attachmentId, fileName, mimeType, sizeBytes, sha256 } = await this.#saves.run(() =>
      this.#save(bytes, payload),
    );
    const { previewDataUrl } = payload;
    return {
      attachmentId,
      fileName,
      mimeType,
      sizeBytes,
      sha256,
      ...(previewDataUrl && { previewDataUrl }),
      status: 'ready',
    };
  }

  /** Completes a reference from what is stored; null when it names no image. */
  async resolveImageAttachment(ref: ImageAttachmentRef): Promise<ImageAttachmentRef | null> {
    const records = await this.#loadRecords();
    const attachmentId = ref.attachmentId.trim();
    if (attachmentId === '') return null;
    const record = records.get(attachmentId);
    // Worked out from the record and the disk; a status that came with the reference is ignored.
    const status: ImageAttachmentRef['status'] =
      record && (await exists(record.filePath)) ? 'ready' : 'missing';
    // Values in the reference win over stored ones. An empty name, type or hash falls back to the
    // record, while a size of 0 is kept because of the "??".
    return present({
      attachmentId,
      fileName: ref.fileName || record?.fileName,
      mimeType: ref.mimeType || record?.mimeType,
      sizeBytes: ref.sizeBytes ?? record?.sizeBytes,
      sha256: ref.sha256 || record?.sha256,
      previewDataUrl: ref.previewDataUrl,
      status,
    });
  }

  /** The image with its completed reference, without bytes when its file is gone; null when it is no image. */
  async loadImageBytes(
    ref: ImageAttachmentRef,
  ): Promise<{ attachment: ImageAttachmentRef; bytes: Uint8Array } | null> {
    const attachment = await this.resolveImageAttachment(ref);
    if (!attachment) return null;
    const record = (await this.#loadRecords()).get(attachment.attachmentId);
    const bytes = record && (await readFile(record.filePath).catch(() => undefined));
    if (!record || !bytes) {
      // The file can vanish between the check in resolveImageAttachment and this read, so the
      // status is set again here.
      return { attachment: { ...attachment, status: 'missing' }, bytes: new Uint8Array() };
    }
    // The stored name comes first, so an upload saved as "scan.pdf" does not become an image
    // because a reference calls it "a.png".
    const name = record.fileName || attachment.fileName || attachment.attachmentId;
    return detectFileKind(name, bytes) === 'image'
      ? { attachment: { ...attachment, status: 'ready' }, bytes }
      : null;
  }

  /** One that was stored again after its last use may wait in a message that is still being written. */
  deleteImages(lastUses: ReadonlyMap<string, number>): Promise<void> {
    // Sharing the queue with saves means that no save can refresh a record between the comparison
    // below and the removal.
    return this.#saves.run(async () => {
      const records = await this.#loadRecords();
      const unused = [...lastUses].flatMap(([id, usedAt]) => {
        const record = records.get(id);
        // An image saved at 500 goes if its last use was at 500 or later, and stays if that was at
        // 400. Unknown ids are passed over.
        return record && record.updatedAt <= usedAt ? [record] : [];
      });
      if (unused.length === 0) return;
      for (const { attachmentId, filePath } of unused) {
        records.delete(attachmentId);
        // With force, a file that is already gone is no error.
        await rm(filePath, { force: true });
      }
      await this.#writeIndex(records);
    });
  }

  /**
   * Must run inside the queue: it reads the map, waits for the disk and then changes the map, so
   * two overlapping runs could both take the same image for new.
   */
  async #save(bytes: Uint8Array, payload: SaveImageAttachmentPayload): Promise<ImageAttachmentRecord> {
    const records = await this.#loadRecords();
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    // The id depends on the bytes alone, so the same picture under another name finds the first
    // record.
    const attachmentId = `img_${sha256.slice(0, 24)}`;
    const known = records.get(attachmentId);
    const now = Date.now();
    // A repeated save keeps the first name, type and path. Only updatedAt moves on, which protects
    // the image in deleteImages.
    const record = known
      ? { ...known, updatedAt: now }
      : {
          attachmentId,
          filePath: join(this.#folder, `${attachmentId}${chooseExtension(bytes, payload)}`),
          fileName: makeSafeFileName(payload.fileName),
          mimeType: chooseMimeType(bytes, payload),
          sizeBytes: bytes.length,
          sha256,
          createdAt: now,
          updatedAt: now,
        };
    // The picture is written before the index names it; if this write fails, neither the map nor
    // the index gets a new record.
    if (!known || !(await exists(known.filePath))) await writeWholeFile(record.filePath, bytes);
    records.set(attachmentId, record);
    await this.#writeIndex(records);
    return record;
  }

  /** Callers that come before the index is read share one reading; after a failure the next call tries again. */
  #loadRecords(): Promise<Map<string, ImageAttachmentRecord>> {
    this.#records ??= this.#readIndex().catch((error) => {
      this.#records = undefined;
      throw error;
    });
    return this.#records;
  }

  async #readIndex(): Promise<Map<string, ImageAttachmentRecord>> {
    await mkdir(this.#folder, { recursive: true });
    closeToOthers(this.#folder);
    const path = join(this.#folder, INDEX_FILE_NAME);
    // No file means a first start. Other errors are passed on, since treating them as an empty
    // index would lead to the existing one being overwritten.
    const text = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return undefined;
      throw error;
    });
    const records = text === undefined ? undefined : parseIndex(text);
    if (records) {
      // The data directory may have moved, as with a backup that is put back under another user's name.
      for (const record of records.values()) record.filePath = join(this.#folder, basename(record.filePath));
      return records;
    }
    if (text !== undefined) {
      const asidePath = `${path}.corrupt-${Date.now()}`;
      log.warn(`${path} is not a valid index; it is kept as ${asidePath}.`);
      // Has to come before the empty index is written, which goes to this same path.
      await rename(path, asidePath);
    }
    const empty = new Map<string, ImageAttachmentRecord>();
    await this.#writeIndex(empty);
    return empty;
  }

  async #writeIndex(records: ReadonlyMap<string, ImageAttachmentRecord>): Promise<void> {
    const index = { records: Object.fromEntries(records) };
    await writeWholeFile(join(this.#folder, INDEX_FILE_NAME), JSON.stringify(index, null, 2));
  }
}

/** Nothing when the text is no index. */
function parseIndex(text: string): Map<string, ImageAttachmentRecord> | undefined {
  try {
    // "{}" counts as an empty index through the default, while "null" makes the destructuring
    // throw and so counts as invalid.
    const { records = {} } = JSON.parse(text) as { records?: unknown };
    // Entries that fail the check are dropped one by one, without rejecting the rest, and are
    // absent from the next index written.
    return isPlainObject(records) ? new Map(Object.entries(records).filter(isRecordEntry)) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Checks just the path, because basename would throw on anything but a string; the other fields
 * are taken as they are.
 */
function isRecordEntry(entry: [string, unknown]): entry is [string, ImageAttachmentRecord] {
  return isPlainObject(entry[1]) && typeof entry[1].filePath === 'string';
}

/** Skips whatever is not Base64, such as the line ends of wrapped text. */
function decodeImageData(dataBase64: string): Uint8Array {
  const text = dataBase64.trim();
  // The header has to go first, since its letters would otherwise be decoded as image data. Text
  // without a header is used whole.
  const header = /^data:[^,]*;base64,/i.exec(text)?.[0] ?? '';
  const bytes = Buffer.from(text.slice(header.length), 'base64');
  // Buffer.from does not throw on bad Base64, so an empty result is the sign of a useless payload.
  if (bytes.length === 0) throw new Error('Image base64 payload is empty.');
  return bytes;
}

/**
 * A given type counts only if it is in the table: " IMAGE/JPEG " becomes "image/jpeg", but
 * "image/jpg" is left to detection.
 */
function chooseMimeType(bytes: Uint8Array, { mimeType = '', fileName }: SaveImageAttachmentPayload): string {
  const given = mimeType.trim().toLowerCase();
  return EXTENSION_BY_MIME.has(given) ? given : detectImageMime(bytes, fileName?.trim() ?? '');
}

/**
 * Prefers the name, then the type: "photo.JPEG" gives ".jpeg", while "scan.pdf" gets the extension
 * of its chosen type.
 */
function chooseExtension(bytes: Uint8Array, payload: SaveImageAttachmentPayload): string {
  const given = extname(payload.fileName?.trim() ?? '').toLowerCase();
  if (IMAGE_EXTENSIONS.has(given)) return given;
  return EXTENSION_BY_MIME.get(chooseMimeType(bytes, payload)) ?? '.png';
}

/** The last part of the name, without what some file system or shell would stumble over. */
function makeSafeFileName(fileName = ''): string {
  // Runs shrink to a single underscore, so removing one at each end is enough. A name like "???"
  // becomes empty that way and gets the default.
  const name = basename(fileName.trim())
    .replaceAll(/[<>:"/\\|?*\x00-\x1f\s_]+/g, '_')
    .replaceAll(/^_|_$/g, '');
  return name || DEFAULT_FILE_NAME;
}

/**
 * Any failure counts as absent, including a lack of permission on the way to the file.
 */
async function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
