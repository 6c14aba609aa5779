import type { TerminalCommandTask } from '../commands/commandTasks.ts';
import { stripTerminalControlSequences } from '../output/outputText.ts';
import { KORVASH_READY_MARKER, WINDOWS_TASK_FINISH_PREFIX } from '../shell/shellIntegrationMarkers.ts';
import {
  isWindowsPrompt,
  stripWindowsPrompt,
  toLines,
  toWindowsPath,
  type WindowsPromptContext,
} from './windowsPromptText.ts';

/** The command of a task, as it was asked for and as it was typed. */
export type CommandTexts = Pick<TerminalCommandTask, 'command' | 'wireCommand'>;

/**
 * The output of a finished command in a Windows tab. Such tabs repaint their lines, so that either the text on the
 * screen or the streamed one may be the better record.
 */
export function selectWindowsTaskOutput(
  rendered: string | undefined,
  streamed: string,
  task: CommandTexts,
): string {
  if (rendered && isWindowsPrompt(rendered.trim())) return streamed;
  const renderedSignal = measureTaskOutputSignal(rendered);
  if (renderedSignal > 0 && looksLikeWindowsCommandEchoPollution(streamed, task)) return rendered!;
  if (measureTaskOutputSignal(streamed) > renderedSignal) return streamed;
  return renderedSignal > 0 ? rendered! : streamed || rendered || '';
}

function measureTaskOutputSignal(output = ''): number {
  return output.replace(/\s+/g, '').length;
}

/** Whether the output repeats the typed command, as a terminal that repaints its input line makes it do. */
function looksLikeWindowsCommandEchoPollution(
  output: string,
  { command, wireCommand }: CommandTexts,
): boolean {
  const text = normalizeCommandEchoComparison(output);
  const typed = normalizeCommandEchoComparison(command) || normalizeCommandEchoComparison(wireCommand);
  if (!text || !typed) return false;
  if (text !== typed && text.includes(typed)) return true;
  const beginning = typed.split(' ', 2).join(' ');
  return text.indexOf(beginning, text.indexOf(beginning) + beginning.length) > 0;
}

/** Cleans the output of a command that was typed into a Windows tab. */
export function normalizeWindowsTaskOutput(
  output: string,
  task: CommandTexts,
  prompt: WindowsPromptContext,
): string {
  const lines = collapseBlankLines(
    toLines(output)
      .map((line) => stripTerminalControlSequences(line))
      .filter((line) => !isWindowsSshNoiseLine(stripWindowsPrompt(line.trim()), task)),
  );
  if (endsInPromptOfShell(lines, output, prompt)) lines.pop();
  return withoutBlankEnds(lines).join('\n');
}

/** Whether the last line is the prompt that followed the command, not one that the command printed. */
function endsInPromptOfShell(
  lines: readonly string[],
  rawOutput: string,
  { visiblePrompt, cwd }: WindowsPromptContext,
): boolean {
  const last = lines.at(-1)?.trim() ?? '';
  if (!isWindowsPrompt(last)) return false;
  if (lines.length > 1) return true;
  if (visiblePrompt && visiblePrompt.trim() !== last) return false;
  if (!visiblePrompt && cwd) {
    const directory = toWindowsPath(cwd).trim();
    if (last !== `PS ${directory}>` && last !== `${directory}>`) return false;
  }
  return /[\r\n]/.test(rawOutput);
}

/** Whether a line is a marker of the shell integration or the echo of the command. */
export function isWindowsSshNoiseLine(line: string, { command, wireCommand }: CommandTexts): boolean {
  return (
    line.startsWith(WINDOWS_TASK_FINISH_PREFIX) ||
    line.includes(KORVASH_READY_MARKER) ||
    isEchoedCommandLine(line, command) ||
    isEchoedCommandLine(line, wireCommand)
  );
}

function isEchoedCommandLine(line: string, command: string): boolean {
  const shown = normalizeCommandEchoComparison(line);
  const typed = normalizeCommandEchoComparison(command);
  if (!shown || !typed) return false;
  return shown === typed || shown.startsWith(`${typed} `) || shown.startsWith(`${typed};`);
}

function normalizeCommandEchoComparison(value: string): string {
  return value.replace(/\s+/g, ' ').trim();
}

/** Lines without blanks at their ends; several empty ones in a row count as one, and none stands at an end. */
export function collapseBlankLines(lines: readonly string[]): string[] {
  const kept: string[] = [];
  for (const line of lines) {
    const text = line.replace(/(?<![ \t])[ \t]+$/, '');
    if (text.trim()) kept.push(text);
    else if (kept.at(-1)) kept.push('');
  }
  return withoutBlankEnds(kept);
}

function withoutBlankEnds(lines: string[]): string[] {
  const first = lines.findIndex(Boolean);
  return first < 0 ? [] : lines.slice(first, lines.findLastIndex(Boolean) + 1);
}
