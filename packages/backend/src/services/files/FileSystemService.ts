import type { PathRename } from '@tovrel/shared/desktop/filesystem.ts';
import { fileChangedMessage } from '@tovrel/shared/terminals/fileChanged.ts';
import type {
  Base64FileReadResult,
  DirectoryListing,
  FileByteLimit,
  TextFileEncoding,
  TextFileReadResult,
} from '@tovrel/shared/terminals/files.ts';
import type { FileTransferResult } from '@tovrel/shared/terminals/fileTransfers.ts';
import { checksum } from '@tovrel/shared/util/checksum.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { MAX_KEPT_BYTES } from '../terminal/MAX_KEPT_BYTES.ts';
import type { TerminalService } from '../terminal/TerminalService.ts';
import {
  DEFAULT_BASE64_MAX_BYTES,
  DEFAULT_TEXT_MAX_BYTES,
  isPositiveNumber,
  resolvePositiveMaxBytes,
} from './byteLimits.ts';
import { guessMimeType } from './content/mimeTypes.ts';
import { inTurnFor, writeOver } from './content/overwriteFile.ts';
import {
  decodesWithoutLoss,
  decodeTextBytes,
  detectFileEncoding,
  encodeOver,
  isLikelyBinary,
} from './content/textDetection.ts';
import { resolveFileSize } from './resolveFileSize.ts';
import type { FileTransferOptions } from './transfer/transferEntries.ts';
import { transferEntries } from './transfer/transferEntries.ts';

const NO_BYTES = new Uint8Array();

/** The files of every tab's machine: browsed, read, written, and copied between machines. */
export class FileSystemService {
  /** An entry has another path now, by a rename or by a move within its machine. */
  readonly pathRenamed = new Listeners<[PathRename]>();
  readonly #terminals: TerminalService;
  readonly #claimedTargets = new Set<string>();

  constructor(terminals: TerminalService) {
    this.#terminals = terminals;
  }

  listDirectory(terminalId: string, dirPath?: string): Promise<DirectoryListing> {
    return this.#terminals.listDirectory(terminalId, dirPath);
  }

  createDirectory(terminalId: string, dirPath: string): Promise<void> {
    return this.#terminals.createDirectory(terminalId, dirPath);
  }

  createFile(terminalId: string, filePath: string): Promise<void> {
    return this.#terminals.createFile(terminalId, filePath);
  }

  deletePath(terminalId: string, targetPath: string, options?: { recursive?: boolean }): Promise<void> {
    return this.#terminals.deletePath(terminalId, targetPath, options);
  }

  async renamePath(terminalId: string, sourcePath: string, targetPath: string): Promise<void> {
    await this.#terminals.renamePath(terminalId, sourcePath, targetPath);
    this.pathRenamed.notify({ terminalId, sourcePath, targetPath });
  }

  async readTextFile(
    terminalId: string,
    filePath: string,
    options: FileByteLimit = {},
  ): Promise<TextFileReadResult> {
    const bytes = await this.#readWithin(
      terminalId,
      filePath,
      resolvePositiveMaxBytes(options.maxBytes, DEFAULT_TEXT_MAX_BYTES),
      'File is too large for text read',
    );
    if (isLikelyBinary(filePath, bytes)) {
      throw new Error(`File appears to be binary and cannot be opened as text: ${filePath}`);
    }
    const content = decodeTextBytes(bytes);
    const fileEncoding = detectFileEncoding(bytes);
    const lossy = !decodesWithoutLoss(bytes);
    return {
      path: filePath,
      content,
      size: bytes.length,
      encoding: 'utf8',
      ...(fileEncoding && { fileEncoding }),
      ...(lossy && { lossy }),
    };
  }

  async readFileBase64(
    terminalId: string,
    filePath: string,
    options: FileByteLimit = {},
  ): Promise<Base64FileReadResult> {
    const bytes = await this.#readWithin(
      terminalId,
      filePath,
      resolvePositiveMaxBytes(options.maxBytes, DEFAULT_BASE64_MAX_BYTES),
      'File is too large to transfer',
    );
    return {
      path: filePath,
      contentBase64: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64'),
      size: bytes.length,
      mimeType: guessMimeType(filePath),
    };
  }

  /**
   * Without an encoding the file keeps its own: most clients know only the text that they were given. With the checksum of
   * the text that is to be replaced, it fails when the file holds another by now.
   */
  async writeTextFile(
    terminalId: string,
    filePath: string,
    content: string,
    fileEncoding?: TextFileEncoding,
    replacedChecksum?: number,
  ): Promise<void> {
    await this.#write(terminalId, filePath, (oldBytes) => {
      // A page that leaves the checksum out sends null.
      const isChecked = typeof replacedChecksum === 'number' && oldBytes;
      if (isChecked && checksum(decodeTextBytes(oldBytes)) !== replacedChecksum) {
        throw new Error(fileChangedMessage(filePath));
      }
      return encodeOver(filePath, content, oldBytes, fileEncoding);
    });
  }

  async writeFileBase64(
    terminalId: string,
    filePath: string,
    contentBase64: string,
    { maxBytes }: FileByteLimit = {},
  ): Promise<void> {
    if (typeof contentBase64 !== 'string') throw new Error('contentBase64 must be a base64 string.');
    const bytes = Buffer.from(contentBase64, 'base64');
    const cap = isPositiveNumber(maxBytes) ? Math.floor(maxBytes) : DEFAULT_BASE64_MAX_BYTES;
    if (bytes.length > cap) {
      throw new Error(`Payload is too large (${bytes.length} bytes > ${cap} bytes).`);
    }
    await this.#write(terminalId, filePath, () => bytes);
  }

  /** Copies or moves entries with their trees into an existing directory of another tab's machine, or the same. */
  transferEntries(
    sourceTerminalId: string,
    sourcePaths: readonly string[],
    targetTerminalId: string,
    targetDirPath: string,
    options: FileTransferOptions = {},
  ): Promise<FileTransferResult> {
    return transferEntries(
      this.#terminals,
      this.#claimedTargets,
      { sourceTerminalId, sourcePaths, targetTerminalId, targetDirPath },
      {
        ...options,
        onMoved: (sourcePath, targetPath) =>
          this.pathRenamed.notify({ terminalId: sourceTerminalId, sourcePath, targetPath }),
      },
    );
  }

  /** Reads, changes and writes a file in one turn. */
  #write(
    terminalId: string,
    filePath: string,
    dataFor: (oldBytes: Uint8Array | undefined) => string | Uint8Array,
  ): Promise<void> {
    return inTurnFor(this.#terminals, terminalId, filePath, async () => {
      const oldBytes = await this.#readOld(terminalId, filePath);
      await writeOver(this.#terminals, terminalId, filePath, dataFor(oldBytes), oldBytes);
    });
  }

  /** Nothing of what is too large to be held; a file that may be written but not read is written all the same. */
  async #readOld(terminalId: string, filePath: string): Promise<Uint8Array | undefined> {
    const { exists, isSpecial, size = 0 } = await this.#terminals.statFile(terminalId, filePath);
    if (!exists) return NO_BYTES;
    if (isSpecial || size > MAX_KEPT_BYTES) return undefined;
    return this.#terminals.readFile(terminalId, filePath).catch(() => undefined);
  }

  /** Checks the size before and after the read, because the file may grow in between. */
  async #readWithin(terminalId: string, path: string, cap: number, refusal: string): Promise<Uint8Array> {
    const checkSize = (size: number) => {
      if (size > cap) throw new Error(`${refusal} (${size} bytes > ${cap} bytes).`);
    };
    const status = await this.#terminals.statFile(terminalId, path);
    if (!status.exists) throw new Error(`File not found: ${path}`);
    if (status.isDirectory) throw new Error(`Path is a directory: ${path}`);
    checkSize(status.size ?? (await resolveFileSize(this.#terminals, terminalId, path)));
    const bytes = await this.#terminals.readFile(terminalId, path);
    checkSize(bytes.length);
    return bytes;
  }
}
