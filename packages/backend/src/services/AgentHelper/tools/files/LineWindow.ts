/** UTF-16 units kept of one line. */
const MAX_LINE_LENGTH = 2000;
/** UTF-8 bytes of line text in one window; the line numbers come on top. */
export const WINDOW_MAX_BYTES = 50 * 1024;
/** Lines of a window when the caller names no number. */
export const DEFAULT_WINDOW_LINES = 2000;

/** Collects the lines that one answer shows to the model, until there are enough or they grow too large. */
export class LineWindow {
  readonly #offset: number;
  readonly #limit: number;
  readonly #lines: string[] = [];
  #bytes = 0;
  #isCutByBytes = false;

  constructor(offset: number, limit: number) {
    this.#offset = offset;
    this.#limit = limit;
  }

  get isCutByBytes(): boolean {
    return this.#isCutByBytes;
  }

  get isFull(): boolean {
    return this.#isCutByBytes || this.#lines.length >= this.#limit;
  }

  /** The number of the last line shown, which is also the offset at which reading goes on. */
  get lastLine(): number {
    return this.#offset + this.#lines.length;
  }

  add(line: string): void {
    const shown = cutLongLine(line);
    const bytes = Buffer.byteLength(shown) + (this.#lines.length > 0 ? 1 : 0);
    if (this.#bytes + bytes > WINDOW_MAX_BYTES) {
      this.#isCutByBytes = true;
      return;
    }
    this.#bytes += bytes;
    this.#lines.push(formatNumberedLine(this.lastLine + 1, shown));
  }

  toString(): string {
    return this.#lines.join('\n');
  }
}

export function formatNumberedLine(number: number, line: string): string {
  return `${String(number).padStart(5, '0')}| ${line}`;
}

export function cutLongLine(line: string): string {
  if (line.length <= MAX_LINE_LENGTH) return line;
  // Half a surrogate pair would make the whole model request invalid for some providers.
  const end = isHighSurrogate(line.charCodeAt(MAX_LINE_LENGTH - 1)) ? MAX_LINE_LENGTH - 1 : MAX_LINE_LENGTH;
  return `${line.slice(0, end)}...`;
}

function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff;
}

/** A whole number of lines out of whatever the model sent; `fallback` for what is no number. */
export function toLineNumber(value: unknown, fallback: number): number {
  const number = value === undefined || value === null ? Number.NaN : Number(value);
  return Number.isFinite(number) ? Math.floor(number) : fallback;
}
