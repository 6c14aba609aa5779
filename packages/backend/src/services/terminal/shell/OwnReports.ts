import {
  OSC_PREFIX,
  OSC_SUFFIX,
  parseDirectories,
  parseShellReport,
  type ReportedDirectories,
  type ShellReport,
} from './shellIntegrationMarkers.ts';

/** A marker holds at most two directories in base64; text that waits longer than this for its end is none. */
const MAX_MARKER_LENGTH = 8192;

/** What stands behind the numbers of the shell and its line. */
const PATH_PART = /;n=\d+;(.*)\x07$/;

/**
 * Passes on what one shell prints, and tells the directories that it reports. Commands may print the reports of others
 * too, as when somebody reads a session log; those are taken out, or they would tell of the command that prints them.
 */
export class OwnReports {
  readonly #onDirectories: (directories: ReportedDirectories) => void;
  /** The beginning of a marker whose end has not arrived. */
  #begun = '';
  /** Parts of the directories that belong to the next prompt. */
  #directories = '';
  /** The shell speaks before anything that it runs. */
  #shell: { number: number | undefined; lines: number } | undefined;

  constructor(onDirectories: (directories: ReportedDirectories) => void) {
    this.#onDirectories = onDirectories;
  }

  filter(chunk: string): string {
    const text = this.#begun + chunk;
    let passed = '';
    let position = 0;
    let start = text.indexOf(OSC_PREFIX);
    while (start >= 0) {
      const end = text.indexOf(OSC_SUFFIX, start) + 1;
      if (end === 0) break;
      const marker = text.slice(start, end);
      passed += text.slice(position, start);
      const report = parseShellReport(marker);
      if (report && this.#isOwn(report)) {
        if (report.event === 'path') this.#directories += PATH_PART.exec(marker)?.[1] ?? '';
        else passed += marker;
        if (report.event === 'precmd') {
          this.#onDirectories(parseDirectories(`${this.#directories};${marker}`));
          this.#directories = '';
        }
      }
      position = end;
      start = text.indexOf(OSC_PREFIX, position);
    }
    if (start < 0) start = beginningOfPrefix(text);
    if (start < position || text.length - start > MAX_MARKER_LENGTH) start = text.length;
    this.#begun = text.slice(start);
    return passed + text.slice(position, start);
  }

  #isOwn({ event, shell: number, lines = 0 }: ShellReport): boolean {
    this.#shell ??= { number, lines: 0 };
    const isNext = event === 'preexec' ? lines > this.#shell.lines : lines >= this.#shell.lines;
    if (number !== this.#shell.number || (number !== undefined && !isNext)) return false;
    this.#shell.lines = lines;
    return true;
  }
}

/** Where the text ends in the first characters of a marker; -1 when it does not. */
function beginningOfPrefix(text: string): number {
  const start = text.lastIndexOf('\x1b');
  return start >= 0 && OSC_PREFIX.startsWith(text.slice(start)) ? start : -1;
}
