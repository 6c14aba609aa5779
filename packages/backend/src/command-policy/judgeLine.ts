import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import { ANY_COMMAND, type LineCommand, NAMELESS } from '../command-lines/findCommands.ts';
import { findRuns, type Run } from '../command-lines/findRuns.ts';
import { readLine } from '../command-lines/readLine.ts';
import { rulePattern } from './rulePattern.ts';

export interface PolicyRules extends CommandPolicyLists {
  /** What happens to a command that no rule names. */
  fallback: CommandPolicyDecision;
  /** A rule that is a command's name covers every use of it. */
  nameCoversArguments: boolean;
  /** The system on which the line would run. */
  os: RemoteOs | undefined;
}

/** A line editor acts on these, so that the shell receives another line than the one that is judged. */
const CONTROL_CHARACTER = /[\x00-\x08\x0b-\x1f\x7f]/;

/** These run an earlier line again; the second one is zsh's own. */
const RUNS_HISTORY = /^((command|builtin) )*(fc|r)( |$)/;

/** They only end, await or test something. */
const RUNS_NOTHING = /^(:|\[|break|continue|exit|false|test|true|wait)( |$)/;
/** As the keys are named that the agent types. */
const CTRL_C = 'ETX';
const WRITES_FILE = />(?!&\d\b|\s*\/dev\/null\b)/;

/** A rule that names more than the words of one command, or has blanks that none has. */
const SPANS = /[|&;<>]|^\s|\s$|\s\s/;

/** One refused command refuses the whole line, and one that is asked about makes the line a question. */
export function judgeLine(line: string, rules: PolicyRules): CommandPolicyDecision {
  const isWindows = rules.os === 'windows';
  // A terminal makes a line break of a carriage return.
  const { commands, statements } = readLine(line.replaceAll('\r', '\n'), isWindows);
  const isHarmless = ({ written: [words], isFunction }: LineCommand) => {
    const text = words!.join(' ');
    return isFunction || text === CTRL_C || (!isWindows && RUNS_NOTHING.test(text));
  };
  const repeats = commands.some(({ meant }) => RUNS_HISTORY.test(meant.join(' ')));
  const isEmpty = commands.length === 0 || (WRITES_FILE.test(line) && commands.every(isHarmless));
  if (repeats || CONTROL_CHARACTER.test(line)) commands.push(ANY_COMMAND);
  else if (isEmpty) commands.push(NAMELESS);
  const isDenied = createMatcher(rules.denylist, rules);
  const isAsked = createMatcher(rules.asklist, rules);
  const isAllowed = createMatcher(rules.allowlist, rules);
  // Where no rule forbids anything, nothing can be hidden.
  const hasBans = rules.denylist.length + rules.asklist.length > 0;
  /**
   * What the shell ends up running can refuse or question a command, but never allow it: whoever allows `ls *` has not
   * allowed `sudo ls`.
   */
  const judge = (command: LineCommand, { forms, guesses, isKnown }: Run): CommandPolicyDecision => {
    const seen = [...command.written, ...forms];
    if (isDenied(seen)) return 'deny';
    if (isAsked([...seen, ...guesses]) || isDenied(guesses)) return 'ask';
    if (isHarmless(command) || isAllowed(command.written)) return 'allow';
    return rules.fallback === 'allow' && hasBans && !isKnown ? 'ask' : rules.fallback;
  };
  const runs = findRuns(commands, isWindows);
  const decisions = new Set(commands.map((command, index) => judge(command, runs[index]!)));
  /** Only a ban may be met in this way, since a star in its middle spans whatever stands there. */
  const spans = (list: readonly string[]) => {
    const spanning = list.filter((rule) => SPANS.test(rule)).map(tidyBlanks);
    const texts = [...statements, ...runs.flatMap((run) => run.statements)];
    return spanning.length > 0 && createMatcher(spanning, rules)(texts.map((text) => [tidyBlanks(text)]));
  };
  if (decisions.has('deny') || spans(rules.denylist)) return 'deny';
  if (spans(rules.asklist)) return 'ask';
  return decisions.has('ask') || (commands.includes(ANY_COMMAND) && hasBans) ? 'ask' : 'allow';
}

/** Blanks make no difference around operators, nor how many there are. */
function tidyBlanks(text: string): string {
  return text.trim().replaceAll(/\s*([|&;<>]+)\s*|\s+/g, (_, operator = ' ') => operator);
}

function createMatcher(list: readonly string[], { os, nameCoversArguments }: PolicyRules) {
  const patterns = list.map((rule) => rulePattern(rule, os === 'windows'));
  return (forms: readonly string[][]) => {
    if (patterns.length === 0) return false;
    const names = nameCoversArguments ? forms.map(([name]) => name!) : [];
    const texts = [...new Set([...forms.map((form) => form.join(' ')), ...names])];
    return patterns.some((pattern) => texts.some((text) => pattern.test(text)));
  };
}
