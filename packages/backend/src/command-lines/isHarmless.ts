import { decidesWhatRuns } from './givenValues.ts';

/**
 * They only end, await, read or test something, or set what concerns this shell alone. But `mapfile -C` runs a text. `ETX` is
 * Ctrl+C, as the keys are named that the agent types.
 */
const RUNS_NOTHING =
  /^(ETX$|(:|\[|break|cd|continue|exit|false|(mapfile|readarray)(?!.* -\w*C)|pwd|read|return|shift|sleep|test|true|wait)( |$)|set [-+][a-z]+( pipefail)?$)/s;

const SETS_VARIABLES = /^(declare|export|local|readonly|typeset)$/;
const OPTION_OR_VARIABLE = /^(-\w+|\w+(\+?=.*)?)$/s;

/** What network devices take behind `show … |`, shortened or not. */
const FILTERS_OUTPUT = /^(beg(in)?|exc(lude)?|i(nc(lude)?)?|sec(tion)?) /;

/** Whether a command of bash, word by word as the shell takes it, neither changes nor starts anything outside of it. */
export function isHarmless([name, ...words]: readonly string[]): boolean {
  const text = [name, ...words].join(' ');
  if (RUNS_NOTHING.test(text) || FILTERS_OUTPUT.test(text)) return true;
  const isPlain = (word: string) => OPTION_OR_VARIABLE.test(word) && !decidesWhatRuns(word);
  return SETS_VARIABLES.test(name!) && words.every(isPlain);
}
