import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import { BARE_PROMPT_END, PERCENTAGE } from '../shell/prompts.ts';
import { asksQuestion } from '../shell/question.ts';
import type { CommandLine } from './CommandLine.ts';
import type { ShellState } from './ShellState.ts';

/**
 * Who reads the next line that is typed into a tab.
 * - "own shell": the tab's bash, zsh, fish or PowerShell, whose hooks report each command
 * - "line editor": one of which nothing else is known, as of a nested shell or an interpreter
 * - "plain reader": what takes lines as the terminal hands them over, such as dash, a container's shell or a switch; also
 *   whoever reads behind a program like tmux, which does not hand on what a line editor tells
 * - "program": something that asks for no command, such as an editor, a pager, a question or whatever else still runs
 * - "pipe": a shell without a terminal, which reads whatever comes
 * - "prompt file": a PowerShell on an old Windows, which finds commands in a file when it prompts
 */
export type LineReader = 'own shell' | 'line editor' | 'plain reader' | 'program' | 'pipe' | 'prompt file';

export function whoReadsNext(
  state: ShellState,
  screen: HeadlessScreen,
  { isAwaited, isBegun }: CommandLine,
  isWindows: boolean,
): LineReader {
  if (isWindows && !state.hasPrompted) return 'prompt file';
  if (state.isPrompting || state.holdsLine) return 'own shell';
  const text = screen.textBeforeCursor;
  const isPrompt = BARE_PROMPT_END.test(text) && !PERCENTAGE.test(text);
  const isProgram = screen.isAlternate
    ? !isPrompt || !screen.isEmptyBelowCursor
    : asksQuestion(screen.textAtCursor);
  if (isProgram && !isBegun) return 'program';
  if (!screen.isAlternate && (screen.isEditingLine || screen.signs.isAtMarkedPrompt)) return 'line editor';
  const isBusy = !isPrompt && !isAwaited && !isBegun && (state.isRunning || screen.signs.hasLineEditor);
  return isBusy ? 'program' : 'plain reader';
}
