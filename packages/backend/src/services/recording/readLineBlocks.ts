import { closeSync, openSync, readSync } from 'node:fs';
import { StringDecoder } from 'node:string_decoder';

/** Small enough for each text to die young and to stay in the processor's cache. */
const BLOCK_BYTES = 64 * 1024;
/** A full-screen program can draw for hours without a line feed; such a line comes in pieces. */
const MAX_LINE_CHARS = 4 * 1024 * 1024;

export interface LineBlock {
  /** Whole lines, with line feeds between them. */
  text: string;
  /** Its last line goes on in the next block. */
  isCut: boolean;
}

/** A file's lines in flat memory; none for one that is empty or cannot be read. It blocks, so it is for workers. */
export function* readLineBlocks(path: string): Generator<LineBlock> {
  const buffer = Buffer.allocUnsafe(BLOCK_BYTES);
  const decoder = new StringDecoder();
  let rest: string | undefined;
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    for (let size = readSync(file, buffer); size > 0; size = readSync(file, buffer)) {
      const piece = decoder.write(buffer.subarray(0, size));
      const end = piece.lastIndexOf('\n');
      rest ??= '';
      if (end >= 0) {
        yield { text: rest + piece.slice(0, end), isCut: false };
        rest = piece.slice(end + 1);
      } else if (rest.length < MAX_LINE_CHARS) {
        rest += piece;
      } else {
        yield { text: rest, isCut: true };
        rest = piece;
      }
    }
  } catch {
    // A log that was removed by hand counts as searched.
  } finally {
    if (file !== undefined) closeSync(file);
  }
  if (rest !== undefined) yield { text: rest + decoder.end(), isCut: false };
}
