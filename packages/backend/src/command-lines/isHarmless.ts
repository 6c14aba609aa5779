import { decidesWhatRuns } from './givenValues.ts';
import { commandName, findProgram } from './programs.ts';
import { findInner, readCommand } from './readCommand.ts';

const OPTION_OR_VARIABLE = /^([-+]\w+|\w+(\+?=.*)?)$/s;

/** Whether a command, word by word as the shell takes it, neither changes nor starts anything outside of the shell. */
export function isHarmless(command: readonly string[]): boolean {
  const { traits } = findProgram(command);
  const mayBe = traits.has('harmless') || traits.has('plain');
  // That is Ctrl+C, as the keys are named that the agent types.
  if (!mayBe || command[0] !== commandName(command)) return command.join(' ') === 'ETX';
  const isPlain = (word: string) => OPTION_OR_VARIABLE.test(word) && !decidesWhatRuns(word);
  return (
    findInner(readCommand(command)).length === 0 &&
    (traits.has('harmless') || command.slice(1).every(isPlain))
  );
}
