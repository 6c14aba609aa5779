import {
  keepUnfinished,
  stripKorvashOscMarkers,
  stripKorvashTextMarkers,
  stripTerminalControlSequences,
} from '../output/outputText.ts';
import type { CapturedText } from '../output/ScreenCapture.ts';
import type { CommandCaptureStatus, TerminalCommandTask } from './commandTasks.ts';

/** Final outputs longer than this are marked as such, in UTF-16 code units. */
const LONG_OUTPUT = 200_000;

/** What zsh prints before its prompt, and wipes again unless the output has ended inside a line. */
const PARTIAL_LINE_MARK = /\x1b\[7m[%#]\x1b\[27m[^\r\n]*(\r \r)?/g;
/** Resets, keypad modes and character sets. */
const SHORT_SEQUENCE = /\x1b(?:[()][\dA-B]|[c=>78DEHM]|\[[>=!][\d;]*[a-z])/g;

/**
 * Where the terminal echoes and not the shell, it may be lines ahead of the shell, whose prompts for them then stand in
 * the middle of others or after all.
 */
export const SECOND_PROMPT = '> ';

/** mksh shows a line in one row: of a longer one the end, with a mark behind it. */
const END_MARK = /[<>*]$/;
/** An output may repeat a few of the letters. */
const SHORTEST_END = 20;

/** How small line editors may show a letter that they do not know. */
const ESCAPED_LETTER = /\\U\+[\dA-F]+|(?:\\x[\dA-F]{2})+/g;

export interface CommandOutput {
  output: string;
  captureStatus: CommandCaptureStatus;
}

/** An output that is known as a whole. */
export function wholeOutput(output: string): CommandOutput {
  return { output, captureStatus: output.length > LONG_OUTPUT ? 'display-truncated' : 'complete' };
}

/**
 * What a command has printed: the text on the screen, which programs may have overwritten and repainted. Where its
 * place there is not known exactly and seems empty, the streamed text counts.
 */
export function resolveCommandOutput(
  task: TerminalCommandTask,
  captured: CapturedText,
  hasKnownEnd = false,
): CommandOutput {
  const rendered = stripMarkers(captured.text);
  if (!captured.hasEcho) {
    const result = wholeOutput(rendered);
    return captured.isTruncated ? { ...result, captureStatus: 'display-truncated' } : result;
  }
  const shown = stripEchoedCommand(rendered, task.wireCommand);
  return wholeOutput(
    shown.trim() || hasKnownEnd ? shown : stripEchoedCommand(plainText(task.output), task.wireCommand),
  );
}

/** Streamed output as text, without what only a screen understands. */
export function plainText(streamed: string): string {
  return stripTerminalControlSequences(
    stripMarkers(streamed).replace(PARTIAL_LINE_MARK, keepUnfinished).replace(SHORT_SEQUENCE, ''),
  );
}

/** Removes everything that the shell integration has printed. */
export function stripMarkers(text: string): string {
  return stripKorvashTextMarkers(stripKorvashOscMarkers(text));
}

/** Drops the lines that show the typed command, each after its prompt, and the white space at the end. */
export function stripEchoedCommand(output: string, command: string): string {
  if (!command.trim()) return output.trimEnd();
  const lines = output.split(/\r?\n/);
  const typedLines = command.split('\n');
  const counts = findEcho(lines, typedLines);
  const found = counts.reduce((sum, count) => sum + count, 0);
  const isWhole = counts.length === 0 || counts.length === typedLines.length;
  const echoed = isWhole ? found : findLastEcho(lines, found, typedLines.at(-1)!);
  const rest = lines.slice(echoed).join('\n');
  const prompts = counts.length - 1 + countPrompts(typedLines.slice(1, counts.length));
  const latePrompts = prompts - countPrompts(lines.slice(counts[0], echoed));
  const shownLate = SECOND_PROMPT.repeat(Math.max(0, latePrompts));
  // Of the last one the screen may have kept no blank.
  return (`${rest} `.startsWith(shownLate) ? rest.slice(shownLate.length) : rest).trimEnd();
}

/**
 * Where the echo ends that goes on below `first`. Keys that come while BusyBox is between two lines are shown by the terminal,
 * and once more by BusyBox behind its prompts, the last line at the end.
 */
function findLastEcho(lines: readonly string[], first: number, typed: string): number {
  for (let line = first; line < lines.length; line++) {
    const count = lines[line]!.includes(SECOND_PROMPT) ? countEchoLines(lines, line, typed) : 0;
    if (count > 0) return line + count;
  }
  return first;
}

/** How many lines show each of the typed ones, up to the first that is not there. */
export function findEcho(lines: readonly string[], typedLines: readonly string[]): number[] {
  const counts: number[] = [];
  let echoed = 0;
  for (const typed of typedLines) {
    const count = countEchoLines(lines, echoed, typed);
    if (count === 0) break;
    counts.push(count);
    echoed += count;
  }
  return counts;
}

function countPrompts(lines: readonly string[]): number {
  return lines.join('\n').split(SECOND_PROMPT).length - 1;
}

/** Whether a row shows no more of a typed line than its end. */
export function showsEnd(row: string, typed: string): boolean {
  const end = comparable(row).replace(END_MARK, '');
  return end.length > SHORTEST_END && comparable(typed).endsWith(end);
}

/**
 * How many lines from `first` on show a typed one. Small line editors break it themselves at the screen's edge and may
 * show a question mark for a letter; fish indents it anew.
 */
function countEchoLines(lines: readonly string[], first: number, line: string): number {
  if (first === lines.length) return 0;
  const typed = comparable(line.trimStart());
  let shown = comparable(lines[first] ?? '');
  const firstLength = shown.length;
  if (showsEnd(lines[first]!, line)) return 1;
  let next = first + 1;
  for (; !shown.includes(typed); next++) {
    if (next === lines.length || shown.length >= firstLength + typed.length) return 0;
    shown += comparable(lines[next] ?? '');
  }
  return next === first + 1 || shown.indexOf(typed) < firstLength ? next - first : 0;
}

function comparable(text: string): string {
  return text
    .replaceAll(SECOND_PROMPT, '')
    .replace(/\s/g, '')
    .replace(ESCAPED_LETTER, '?')
    .replace(/\P{ASCII}/gu, '?');
}
