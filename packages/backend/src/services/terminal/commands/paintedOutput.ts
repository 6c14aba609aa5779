import type { PaneText } from '../output/pane.ts';
import {
  type CommandOutput,
  findEcho,
  SECOND_PROMPT,
  showsEnd,
  stripEchoedCommand,
  wholeOutput,
} from './commandOutput.ts';
import { findPrompt } from './findPrompt.ts';

/**
 * What stands between the typed command and the prompt behind it where a program such as tmux paints the screen. It leaves
 * out what has scrolled by, and shows a long line as several, so only short lines below their command are known as a whole.
 */
export function readPaintedOutput(
  { lines, width, prompt }: PaneText & { prompt: string },
  command: string,
): CommandOutput {
  const typed = command.split('\n');
  const last = lines.at(-1)!;
  const above = lines.slice(0, -1);
  // Somebody may have begun to type behind the prompt.
  const end = findPrompt(last, prompt)?.start ?? last.lastIndexOf(prompt);
  const shown = [...above, end < 0 ? last : last.slice(0, end)];
  const first = above.findLastIndex((line) => line.startsWith(prompt.trimEnd()) || showsEnd(line, typed[0]!));
  // The beginning of a long command may have scrolled by as well.
  const left = first < 0 ? typed.findIndex((_, index) => index > 0 && isAtTop(typed.slice(index))) : 0;
  const below = [...typed.slice(0, Math.max(0, left)), ...shown.slice(Math.max(0, first))];
  const isBelowEcho = left >= 0 && findEcho(below, typed).length === typed.length;
  const output = stripEchoedCommand(below.join('\n'), isBelowEcho ? command : '');
  // With it may have gone some of the prompts for further lines, the rest of which follow it then.
  const isMixed = left > 0 && output.startsWith(SECOND_PROMPT);
  const isWhole = isBelowEcho && !isMixed && output.split('\n').every((line) => widthOf(line) < width);
  return isWhole ? wholeOutput(output) : { output, captureStatus: 'partial' };

  function isAtTop(rest: readonly string[]): boolean {
    return rest.every((line, index) => shown[index]?.trim() === line.trim());
  }
}

/** At most: some of the letters that may take two columns take one. */
function widthOf(line: string): number {
  return line.replace(/[\u1100-\u{10ffff}]/gu, 'xx').length;
}
