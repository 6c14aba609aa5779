import { truncateUtf8 } from '../../../../util/text/truncateUtf8.ts';
import {
  cutLongLine,
  DEFAULT_WINDOW_LINES,
  formatNumberedLine,
  LineWindow,
  WINDOW_MAX_BYTES,
} from '../files/LineWindow.ts';

// What exec_command returns of a finished command's output.
const COMMAND_OUTPUT_MAX_LINES = 200;
const COMMAND_OUTPUT_HEAD_LINES = 60;
const COMMAND_OUTPUT_TAIL_LINES = 60;
const COMMAND_OUTPUT_MAX_BYTES = 50 * 1024;

/** Shortens an output for the model and tells it where the rest can be read. */
export function truncateCommandOutput(
  output: string,
  historyCommandMatchId: string,
  terminalId: string,
): string {
  const lines = new Lines(output);
  if (lines.count <= COMMAND_OUTPUT_MAX_LINES) {
    const cut = lines.slice(0, lines.count).map(cutLongLine).join('\n');
    if (isWithinBytes(cut)) {
      const whole = output.trimEnd().replaceAll('\r\n', '\n');
      return isWithinBytes(whole) ? whole : cut.trimEnd();
    }
  }

  const advice = `Use read_command_output to view full output, history_command_match_id=${historyCommandMatchId}, terminalId=${terminalId}`;
  const truncated = `.....| ... output truncated. ${advice}`;
  const head = Math.min(COMMAND_OUTPUT_HEAD_LINES, lines.count);
  const tailStart = Math.max(head, lines.count - COMMAND_OUTPUT_TAIL_LINES);
  const marker =
    tailStart > head ? `.....| ... omitted lines ${head + 1} - ${tailStart}. ${advice}` : truncated;
  const numbered = (from: number, to: number) =>
    lines.slice(from, to).map((line, index) => formatNumberedLine(from + index + 1, cutLongLine(line)));
  const text = [...numbered(0, head), marker, ...numbered(tailStart, lines.count)].join('\n').trimEnd();
  if (isWithinBytes(text)) return text;
  return `${truncateUtf8(text, COMMAND_OUTPUT_MAX_BYTES)}\n${truncated}`;
}

function isWithinBytes(text: string): boolean {
  return text.length <= COMMAND_OUTPUT_MAX_BYTES && Buffer.byteLength(text) <= COMMAND_OUTPUT_MAX_BYTES;
}

export interface CommandOutputPage {
  output: string;
  /** The 0-based first line. */
  offset?: number;
  limit?: number;
  isRunning: boolean;
}

/** One numbered page of a command's output, with a note on how to go on. */
export function formatCommandOutputSlice({ output, offset, limit, isRunning }: CommandOutputPage): string {
  if (output === '' && !isRunning) return 'No output captured for this command yet.';
  const lines = new Lines(output);
  const start = Math.max(0, offset ?? 0);
  const page = new LineWindow(start, Math.max(1, limit || DEFAULT_WINDOW_LINES));
  for (let index = start; index < lines.count && !page.isFull; index++) page.add(lines.at(index));
  return `${page}\n\n${closingNote(page, lines.count, isRunning)}`;
}

function closingNote(page: LineWindow, total: number, isRunning: boolean): string {
  const goOn = `Use 'offset' to read beyond line ${page.lastLine}`;
  if (page.isCutByBytes) return `(Output truncated at ${WINDOW_MAX_BYTES} bytes. ${goOn})`;
  if (total > page.lastLine) return `(Output has more lines. ${goOn})`;
  if (isRunning) {
    return `(Command is still running. Total ${total} lines captured so far. Use read_command_output again later to see more)`;
  }
  return `(End of output - total ${total} lines)`;
}

/** The lines of a text by their places, so that a long output is neither copied nor split for a few of them. */
class Lines {
  readonly #text: string;
  readonly #starts: number[] = [0];

  constructor(text: string) {
    this.#text = text;
    for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', end + 1)) {
      this.#starts.push(end + 1);
    }
  }

  get count(): number {
    return this.#starts.length;
  }

  at(index: number): string {
    if (index === this.count - 1) return this.#text.slice(this.#starts[index]);
    const end = this.#starts[index + 1] - 1;
    return this.#text.slice(this.#starts[index], this.#text[end - 1] === '\r' ? end - 1 : end);
  }

  slice(from: number, to: number): string[] {
    return Array.from({ length: to - from }, (_, index) => this.at(from + index));
  }
}
