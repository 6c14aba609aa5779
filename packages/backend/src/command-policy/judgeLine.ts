import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import { ANY_COMMAND, HIDDEN_COMMAND, type LineCommand, NAMELESS } from '../command-lines/findCommands.ts';
import { findRuns, type Run } from '../command-lines/findRuns.ts';
import { findStarted } from '../command-lines/findStarted.ts';
import { optionsLast } from '../command-lines/optionsLast.ts';
import { readLine } from '../command-lines/readLine.ts';
import { readOptions } from '../command-lines/readOptions.ts';
import { windowsNames } from '../command-lines/windows/windowsNames.ts';
import { banPattern } from './banPattern.ts';
import { rulePattern } from './rulePattern.ts';

export interface PolicyRules extends CommandPolicyLists {
  /** What happens to a command that no rule names. */
  fallback: CommandPolicyDecision;
  /** A rule that is a command's name covers every use of it. */
  nameCoversArguments: boolean;
  /** What reads the line; bash where that is not known. */
  os: LineSystem | undefined;
}

/** A line editor acts on these, so that the shell receives another line than the one that is judged. */
const CONTROL_CHARACTER = /[\x00-\x08\x0b-\x1f\x7f]/;

/** These run an earlier line again; the second one is zsh's own. */
const RUNS_HISTORY = /^((command|builtin) )*(fc|r)( |$)/;
/** The same in PowerShell. */
const INVOKES_HISTORY = /^(ihy|invoke-history|r)( |$)/i;

const WRITES_FILE = />(?!&\d\b|\s*\/dev\/null\b)/;

/** A rule that names no program or more than the words of one command, or has blanks that none has. */
const SPANS = /^\*|[|&;<>]|^\s|\s$|\s\s/;

/** One refused command refuses the whole line, and one that is asked about makes the line a question. */
export function judgeLine(line: string, rules: PolicyRules): CommandPolicyDecision {
  // A terminal makes a line break of a carriage return.
  const { commands, statements } = readLine(line.replaceAll('\r', '\n'), rules.os);
  const runsHistory = isForWindows(rules) ? INVOKES_HISTORY : RUNS_HISTORY;
  const repeats = commands.some(({ meant }) => runsHistory.test(meant.join(' ')));
  const isEmpty =
    commands.length === 0 || (WRITES_FILE.test(line) && commands.every((command) => command.isHarmless));
  if (repeats || CONTROL_CHARACTER.test(line)) commands.push(ANY_COMMAND);
  else if (isEmpty) commands.push(NAMELESS);
  const isDenied = createBanMatcher(rules.denylist, rules);
  const isAsked = createBanMatcher(rules.asklist, rules);
  const allows = createMatcher(rules.allowlist, rules);
  const isAllowed = (written: readonly string[][]) => allows([...written, ...written.map(optionsLast)]);
  // Where no rule forbids anything, nothing can be hidden.
  const bans = [...rules.denylist, ...rules.asklist];
  const hasBans = bans.length > 0;
  /** A rule for `find *` is none for `find -exec rm`: another one must allow `rm`, or the rule itself name it. */
  const mayRun = (command: LineCommand): boolean =>
    command.isHarmless ||
    (isAllowed(command.written) &&
      (isForWindows(rules) ||
        findStarted(command).every(
          ({ commands, start }) => commands.every(mayRun) || namesWord(command.written, start, rules),
        )));
  /**
   * What the shell ends up running can refuse or question a command, but never allow it: whoever allows `ls *` has not
   * allowed `sudo ls`.
   */
  const judge = (command: LineCommand, { forms, guesses, isKnown }: Run): CommandPolicyDecision => {
    const seen = [...command.written, ...forms];
    if (isDenied(seen)) return 'deny';
    if (isAsked([...seen, ...guesses]) || isDenied(guesses)) return 'ask';
    if (mayRun(command)) return 'allow';
    return rules.fallback === 'allow' && hasBans && !isKnown ? 'ask' : rules.fallback;
  };
  const runs = findRuns(commands, rules.os);
  const decisions = new Set(commands.map((command, index) => judge(command, runs[index]!)));
  /** Only a ban may be met in this way, since a star in its middle spans whatever stands there. */
  const spans = (list: readonly string[]) => {
    const spanning = list.filter((rule) => SPANS.test(rule)).map(tidyBlanks);
    const texts = [...statements, ...runs.flatMap((run) => run.statements)];
    return spanning.length > 0 && createMatcher(spanning, rules)(texts.map((text) => [tidyBlanks(text)]));
  };
  if (decisions.has('deny') || spans(rules.denylist)) return 'deny';
  if (spans(rules.asklist)) return 'ask';
  const isDoubtful =
    (commands.includes(ANY_COMMAND) && hasBans) ||
    (commands.includes(HIDDEN_COMMAND) && mentions(line, bans, isForWindows(rules)));
  return decisions.has('ask') || isDoubtful ? 'ask' : 'allow';
}

/** Whether a rule allows the command for this very word, which no star stands for. */
function namesWord(written: readonly string[][], position: number, rules: PolicyRules): boolean {
  const others = written.map((words) => words.map((word, index) => (index === position ? '\0' : word)));
  return rules.allowlist.some((rule) => {
    const covers = createMatcher([rule], rules);
    return covers(written) && !covers(others);
  });
}

const isForWindows = ({ os }: PolicyRules) => os === 'windows' || os === 'cmd';

/** Whether a rule's program is named anywhere in the line, in quotes too. */
function mentions(line: string, rules: readonly string[], isWindows: boolean): boolean {
  const texts = [line, line.replaceAll(/["'`^\\]/g, '')];
  const programs = rules.map((rule) => /^[^\s*?]*/.exec(rule.trim())![0]).filter((name) => name !== '');
  const names = isWindows ? programs.flatMap((name) => windowsNames(name.toLowerCase())) : programs;
  const patterns = names.map((name) => new RegExp(`(?<!\\w)${RegExp.escape(name)}`, isWindows ? 'i' : ''));
  return patterns.some((pattern) => texts.some((text) => pattern.test(text)));
}

/** Blanks make no difference around operators, nor how many there are. */
function tidyBlanks(text: string): string {
  return text.trim().replaceAll(/\s*([|&;<>]+)\s*|\s+/g, (_, operator = ' ') => operator);
}

const QUOTED_WORD = /\s["'][^\s*?"']/;

/** A ban holds however its words are quoted, and its options are spelled and ordered. */
function createBanMatcher(list: readonly string[], rules: PolicyRules) {
  const unquoted = list.filter((rule) => QUOTED_WORD.test(rule)).map((rule) => rule.replaceAll(/["']/g, ''));
  const all = [...list, ...unquoted];
  const matches = createMatcher(all, rules);
  const isWindows = isForWindows(rules);
  const patterns = all.flatMap((rule) => banPattern(tidySlashes(rule, rules), isWindows) ?? []);
  const coversOptions = (form: readonly string[]) => {
    const sameProgram = patterns.filter(({ program }) => program.test(form[0]!));
    if (sameProgram.length === 0) return false;
    const command = readOptions(
      form.map((word) => tidySlashes(word, rules)),
      isWindows,
    );
    return sameProgram.some(({ covers }) => covers(command));
  };
  return (forms: readonly string[][]) => matches(forms) || forms.some(coversOptions);
}

/** Paths of Windows may have either slash. */
const tidySlashes = (text: string, rules: PolicyRules) =>
  isForWindows(rules) ? text.replaceAll('\\', '/') : text;

function createMatcher(list: readonly string[], rules: PolicyRules) {
  const tidy = (text: string) => tidySlashes(text, rules);
  const patterns = list.map((rule) => rulePattern(tidy(rule), isForWindows(rules)));
  return (forms: readonly string[][]) => {
    if (patterns.length === 0) return false;
    const names = rules.nameCoversArguments ? forms.map(([name]) => name!) : [];
    const texts = new Set([...forms.map((form) => form.join(' ')), ...names].map(tidy));
    return patterns.some((pattern) => [...texts].some((text) => pattern.test(text)));
  };
}
