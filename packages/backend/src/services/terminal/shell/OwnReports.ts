import {
  findMarkerEnd,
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
  /** The number that the shell alone has been told. Without one, the first report tells it: nobody may speak before that. */
  shell: number | undefined;
  readonly #onDirectories: (directories: ReportedDirectories) => void;
  /** The beginning of a marker whose end has not arrived. */
  #begun = '';
  /** Parts of the directories that belong to the next prompt. */
  #directories = '';
  /** How many lines the shell has run. */
  #lines = 0;

  constructor(onDirectories: (directories: ReportedDirectories) => void, shell?: number) {
    this.#onDirectories = onDirectories;
    this.shell = shell;
  }

  filter(chunk: string): string {
    const text = this.#begun + chunk;
    let passed = '';
    let position = 0;
    let start = text.indexOf(OSC_PREFIX);
    while (start >= 0) {
      const end = findMarkerEnd(text, start);
      if (end < 0) break;
      if (text[end] === OSC_SUFFIX) {
        passed += text.slice(position, start) + this.#take(text.slice(start, end + 1));
        position = end + 1;
      }
      start = text.indexOf(OSC_PREFIX, end);
    }
    if (start < 0) start = beginningOfPrefix(text);
    if (start < position || text.length - start > MAX_MARKER_LENGTH) start = text.length;
    this.#begun = text.slice(start);
    return passed + text.slice(position, start);
  }

  /** Answers what of a whole marker is passed on. */
  #take(marker: string): string {
    const report = parseShellReport(marker);
    if (!report || !this.#isOwn(report)) return '';
    if (report.event === 'path') {
      this.#directories += PATH_PART.exec(marker)?.[1] ?? '';
      return '';
    }
    if (report.event === 'precmd') {
      this.#onDirectories(parseDirectories(`${this.#directories};${marker}`));
      this.#directories = '';
    }
    return marker;
  }

  #isOwn({ event, shell, lines = 0 }: ShellReport): boolean {
    this.shell ??= shell;
    const isNext = event === 'preexec' ? lines > this.#lines : lines >= this.#lines;
    if (shell !== this.shell || (shell !== undefined && !isNext)) return false;
    this.#lines = lines;
    return true;
  }
}

/** Where the text ends in the first characters of a marker; -1 when it does not. */
function beginningOfPrefix(text: string): number {
  const start = text.lastIndexOf('\x1b');
  return start >= 0 && OSC_PREFIX.startsWith(text.slice(start)) ? start : -1;
}
