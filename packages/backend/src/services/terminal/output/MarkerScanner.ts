import {
  findMarkerEnd,
  OSC_PREFIX,
  OSC_SUFFIX,
  parseShellReport,
  type ShellReport,
  WINDOWS_TASK_FINISH_PREFIX,
} from '../shell/shellIntegrationMarkers.ts';
import { CSI_SEQUENCE } from './outputText.ts';

/** A marker that waits longer than this for its end is ordinary text. */
const MAX_HELD_LENGTH = 16_384;

const MARKER_STARTS = [OSC_PREFIX, WINDOWS_TASK_FINISH_PREFIX];

/** What the scanner finds, in the order of the output. */
export interface MarkerScannerEvents {
  /** Output as users see it. */
  text(text: string): void;
  shellReported(report: ShellReport): void;
  /** A line reports the end of a task, which it may name. */
  taskFinished(taskId: string | undefined, exitCode: number): void;
}

/** Separates a tab's output from the markers in it, wherever its chunks are split. */
export class MarkerScanner {
  readonly #events: MarkerScannerEvents;
  #held = '';

  constructor(events: MarkerScannerEvents) {
    this.#events = events;
  }

  /** Whether visible text is kept back because it may begin a marker; nobody would miss the start of a sequence. */
  get holdsVisibleText(): boolean {
    return this.#held.startsWith('_') && !this.#held.startsWith(WINDOWS_TASK_FINISH_PREFIX);
  }

  scan(chunk: string): void {
    const text = this.#held + chunk;
    this.#held = '';
    let position = 0;
    // Nearly all output holds no marker; looking for the word that all markers share spares it the closer looks.
    const mayHoldMarkers = text.includes('korvash_') || text.includes('__KORVASH_');
    for (
      let start = mayHoldMarkers ? nextMarker(text, 0) : -1;
      start >= 0;
      start = nextMarker(text, position)
    ) {
      this.#text(text.slice(position, start));
      const end = text.startsWith(OSC_PREFIX, start)
        ? this.#shellMarker(text, start)
        : this.#taskFinishLine(text, start);
      if (end < 0) {
        this.#held = text.slice(start);
        if (this.#held.length > MAX_HELD_LENGTH) this.release();
        return;
      }
      position = end;
    }
    const end = Math.max(position, text.length - getTrailingControlPrefixLength(text));
    this.#text(text.slice(position, end));
    this.#held = text.slice(end);
  }

  /** Passes the held end on as ordinary output. */
  release(): void {
    const held = this.#held;
    this.#held = '';
    this.#text(held);
  }

  #text(text: string): void {
    if (text) this.#events.text(text);
  }

  #shellMarker(text: string, start: number): number {
    const end = findMarkerEnd(text, start);
    if (end < 0 || text[end] !== OSC_SUFFIX) return end;
    const report = parseShellReport(text.slice(start, end));
    if (report) this.#events.shellReported(report);
    return end + 1;
  }

  #taskFinishLine(text: string, start: number): number {
    const lineBreak = /\r\n|\n|\r/g;
    lineBreak.lastIndex = start;
    const end = lineBreak.exec(text);
    if (!end) return -1;
    const finish = parseWindowsTaskFinishMarker(text.slice(start, end.index));
    if (finish) this.#events.taskFinished(finish.taskId, finish.exitCode);
    return lineBreak.lastIndex;
  }
}

function nextMarker(text: string, position: number): number {
  const command = text.indexOf(OSC_PREFIX, position);
  const task = text.indexOf(WINDOWS_TASK_FINISH_PREFIX, position);
  return command < 0 || task < 0 ? Math.max(command, task) : Math.min(command, task);
}

/** How many units at the end of the text may begin a marker. */
export function getTrailingControlPrefixLength(text: string): number {
  const from = Math.max(0, text.length - WINDOWS_TASK_FINISH_PREFIX.length + 1);
  for (let start = from; start < text.length; start++) {
    const first = text[start];
    if (first !== '\x1b' && first !== '_') continue;
    const tail = text.slice(start);
    if (MARKER_STARTS.some((marker) => marker.startsWith(tail) && marker !== tail)) return tail.length;
  }
  return 0;
}

/** The task and exit code that a task-finish line reports; nothing when it is none. */
export function parseWindowsTaskFinishMarker(
  line: string,
): { taskId?: string; exitCode: number } | undefined {
  const plain = line.replace(CSI_SEQUENCE, '').trim();
  const match = /^__KORVASH_TASK_FINISH__::(?:(.+?);)?ec=(-?\d+)$/.exec(plain);
  return match ? { taskId: match[1], exitCode: Number(match[2]) } : undefined;
}
