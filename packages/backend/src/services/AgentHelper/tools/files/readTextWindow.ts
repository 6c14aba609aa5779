import { LineWindow, WINDOW_MAX_BYTES } from './LineWindow.ts';

const LINE_FEED = 0x0a;
/** Enough bytes for every character that is shown of a line, whatever they are. */
const KEPT_LINE_BYTES = 8 * 1024;

/**
 * Shows some lines of a text file and how to read on. Of a file of any size it holds one chunk and the lines shown,
 * and it reads no further than it must.
 */
export async function readTextWindow(
  chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  offset: number,
  limit: number,
): Promise<string> {
  const window = new LineWindow(offset, limit);
  /** Counts the lines that have begun, and so all lines at the end of the file. */
  let lineCount = 1;
  let line = new LineBytes();
  const isShown = () => lineCount > offset;

  if (isShown() && window.isFull) return closeWindow(window);
  for await (const bytes of chunks) {
    const chunk = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end !== -1; end = chunk.indexOf(LINE_FEED, start)) {
      if (isShown()) {
        line.add(chunk.subarray(start, end));
        window.add(line.toText(lineCount === 1));
        line = new LineBytes();
      }
      lineCount++;
      start = end + 1;
      if (isShown() && window.isFull) return closeWindow(window);
    }
    if (isShown()) line.add(chunk.subarray(start));
  }
  if (isShown()) window.add(line.toText(lineCount === 1));
  return closeWindow(window, lineCount);
}

/** `lineCount` is known when the whole file has been read. */
function closeWindow(window: LineWindow, lineCount?: number): string {
  const goOn = `Use 'offset' parameter to read beyond line ${window.lastLine}`;
  let note = `(File has more lines. ${goOn})`;
  if (window.isCutByBytes) note = `(Output truncated at ${WINDOW_MAX_BYTES} bytes. ${goOn})`;
  else if (lineCount !== undefined) note = `(End of file - total ${lineCount} lines)`;
  return `<file>\n${window}\n\n${note}\n</file>`;
}

/** The beginning of one line, gathered over as many chunks as it takes. */
class LineBytes {
  #parts: Buffer[] = [];
  #length = 0;

  add(bytes: Buffer): void {
    const kept = bytes.subarray(0, KEPT_LINE_BYTES - this.#length);
    if (kept.length === 0) return;
    this.#parts.push(kept);
    this.#length += kept.length;
  }

  toText(isFirstLine: boolean): string {
    const text = Buffer.concat(this.#parts).toString('utf8');
    return isFirstLine ? text.replace(/^\uFEFF/, '') : text;
  }
}
