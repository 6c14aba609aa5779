import { createHash } from 'node:crypto';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';

/** The old content is held whole while a file is edited or compared. */
export const MAX_OLD_FILE_BYTES = 10 * 1024 * 1024;

/** Over all conversations; of an older one, a file is written whatever it holds by then. */
const REMEMBERED_FILES = 1000;

/** What each conversation has last read or written of a file, as a hash of the whole. */
const seenHashes = new Map<string, string>();

/** A file as one conversation knows it. A model that writes it whole from there would undo what others have changed since. */
export class SeenFile {
  readonly #key: string;

  /** The same file by whichever tab, path and link. */
  static async find(
    { sessionId, terminalService }: Pick<ToolExecutionContext, 'sessionId' | 'terminalService'>,
    terminalId: string,
    filePath: string,
  ): Promise<SeenFile> {
    const path = await terminalService.realPath(terminalId, filePath);
    return new SeenFile(`${sessionId} ${terminalService.getTransferMachineIdentity(terminalId)} ${path}`);
  }

  private constructor(key: string) {
    this.#key = key;
  }

  /** Whether the conversation knows another content than this one. */
  isOutdatedBy(content: Uint8Array): boolean {
    const seen = seenHashes.get(this.#key);
    return seen !== undefined && seen !== hash(content);
  }

  /** Takes over what the conversation itself has made of a content; what it did not know, it still does not. */
  noteEdit(oldContent: Uint8Array, newContent: string): void {
    if (seenHashes.get(this.#key) === hash(oldContent)) this.#note(hash(newContent));
  }

  noteWritten(content: string | Uint8Array): void {
    this.#note(hash(content));
  }

  /** Passes on what is read. Of a file that is not read to its end, or too large to compare, nothing is known. */
  async *watch(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    seenHashes.delete(this.#key);
    const whole = createHash('sha256');
    let length = 0;
    for await (const chunk of chunks) {
      length += chunk.length;
      if (length <= MAX_OLD_FILE_BYTES) whole.update(chunk);
      yield chunk;
    }
    if (length <= MAX_OLD_FILE_BYTES) this.#note(whole.digest('hex'));
  }

  #note(contentHash: string): void {
    seenHashes.delete(this.#key);
    seenHashes.set(this.#key, contentHash);
    if (seenHashes.size > REMEMBERED_FILES) seenHashes.delete(seenHashes.keys().next().value!);
  }
}

function hash(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}
