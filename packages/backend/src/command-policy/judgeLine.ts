import { DEFAULT_GATEWAY_PORT } from '@tovrel/shared/settings/settingsDefaults.ts';
import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import { ANY_COMMAND, HIDDEN_COMMAND, type LineCommand, NAMELESS } from '../command-lines/findCommands.ts';
import { findRuns, type Run } from '../command-lines/findRuns.ts';
import { isHarmless } from '../command-lines/isHarmless.ts';
import { placesLast, readCommand } from '../command-lines/readCommand.ts';
import { readLine } from '../command-lines/readLine.ts';
import { windowsNames } from '../command-lines/windows/windowsNames.ts';
import { banPatterns } from './banPattern.ts';
import { findOwnAddresses, writesToOwnPort } from './ownPort.ts';
import { rulePattern } from './rulePattern.ts';

export interface PolicyRules extends CommandPolicyLists {
  /** What happens to a command that no rule names. */
  fallback: CommandPolicyDecision;
  /** A rule that is a command's name covers every use of it. */
  nameCoversArguments: boolean;
  /** What reads the line; bash where that is not known. */
  os: LineSystem | undefined;
  /** Where Tovrel itself takes requests. */
  ownPort?: number;
}

/** A line editor acts on these, so that the shell receives another line than the one that is judged. */
const CONTROL_CHARACTER = /[\x00-\x08\x0b-\x1f\x7f]/;

const WRITES_FILE = />(?!&\d\b|\s*\/dev\/null\b)/;

/** A rule that names no program or more than the words of one command, or has blanks that none has. */
const SPANS = /^\*|[|&;<>]|^\s|\s$|\s\s/;

/** One refused command refuses the whole line, and one that is asked about makes the line a question. */
export function judgeLine(line: string, rules: PolicyRules): CommandPolicyDecision {
  const { ownPort = DEFAULT_GATEWAY_PORT } = rules;
  // A terminal makes a line break of a carriage return.
  const { commands, statements } = readLine(line.replaceAll('\r', '\n'), rules.os);
  const isEmpty =
    commands.length === 0 || (WRITES_FILE.test(line) && commands.every((command) => command.isHarmless));
  if (CONTROL_CHARACTER.test(line)) commands.push(ANY_COMMAND);
  else if (isEmpty || writesToOwnPort(line, ownPort)) commands.push(NAMELESS);
  const isDenied = createBanMatcher(rules.denylist, rules);
  const isAsked = createBanMatcher(rules.asklist, rules);
  const allows = createMatcher(rules.allowlist, rules);
  const isAllowed = (written: readonly string[][]) => allows([...written, ...written.map(placesLast)]);
  // Where no rule forbids anything, nothing can be hidden.
  const bans = [...rules.denylist, ...rules.asklist];
  const hasBans = bans.length > 0;
  /** A rule for `find *` is none for `find -exec rm`: another one must allow `rm`, or the rule itself name it. */
  const mayRun = (
    { written, isHarmless: needsNoRule }: LineCommand,
    { started, forms, guesses }: Run,
  ): boolean =>
    needsNoRule ||
    (isAllowed(written) &&
      started.every(
        ({ command, name }) => isHarmless(command) || isAllowed([command]) || isNamed(name, written, rules),
      ) &&
      // A request that can change the rules is allowed by one that names it, or that allows everything.
      [...forms, ...guesses]
        .flatMap((form) => findOwnAddresses(form, ownPort))
        .every((word) => isAllowed(NAMELESS.written) || isNamed(word, written, rules)));
  /**
   * What the shell ends up running can refuse or question a command, but never allow it: whoever allows `ls *` has not
   * allowed `sudo ls`.
   */
  const judge = (command: LineCommand, run: Run): CommandPolicyDecision => {
    const { forms, guesses, isKnown } = run;
    const seen = [...command.written, ...forms];
    if (isDenied(seen)) return 'deny';
    if (isAsked([...seen, ...guesses]) || isDenied(guesses)) return 'ask';
    if (mayRun(command, run)) return 'allow';
    return rules.fallback === 'allow' && hasBans && !isKnown ? 'ask' : rules.fallback;
  };
  const runs = findRuns(commands, rules.os);
  if (runs.some(({ isEndless }) => isEndless)) return 'deny';
  const decisions = new Set(commands.map((command, index) => judge(command, runs[index]!)));
  /** Only a ban may be met in this way, since a star in its middle spans whatever stands there. */
  const spans = (list: readonly string[]) => {
    const spanning = list.filter((rule) => SPANS.test(rule)).map(tidyBlanks);
    const texts = [...statements, ...runs.flatMap((run) => [...run.statements, ...run.feeds])];
    return spanning.length > 0 && createMatcher(spanning, rules)(texts.map((text) => [tidyBlanks(text)]));
  };
  if (decisions.has('deny') || spans(rules.denylist)) return 'deny';
  if (spans(rules.asklist)) return 'ask';
  const isDoubtful =
    (hasBans && (commands.includes(ANY_COMMAND) || runs.some(({ isWhole }) => !isWhole))) ||
    (commands.includes(HIDDEN_COMMAND) && mentions(line, bans, isForWindows(rules)));
  return decisions.has('ask') || isDoubtful ? 'ask' : 'allow';
}

/** Whether a rule allows the command for this very word, which no star stands for. */
function isNamed(word: string, written: readonly string[][], rules: PolicyRules): boolean {
  const isWord = (text: string) => text.replaceAll(/["']/g, '') === word;
  const others = written.map((words) => words.map((text) => (isWord(text) ? '\0' : text)));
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

/** A ban holds however its words are quoted, and its options are spelled and ordered. */
function createBanMatcher(list: readonly string[], rules: PolicyRules) {
  const all = [...new Set([...list, ...list.map((rule) => rule.replaceAll(/["']/g, ''))])];
  const matches = createMatcher(all, rules);
  const isWindows = isForWindows(rules);
  const patterns = all.flatMap((rule) => banPatterns(tidySlashes(rule, rules), isWindows));
  const coversOptions = (form: readonly string[]) => {
    const sameProgram = patterns.filter(({ program }) => program.test(form[0]!));
    if (sameProgram.length === 0) return false;
    const readings = readCommand(
      form.map((word) => tidySlashes(word, rules)),
      isWindows,
    );
    return sameProgram.some(({ covers }) => readings.some(covers));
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
