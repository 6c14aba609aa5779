import type { CommandPolicyDecision, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import { matchWildcard } from './matchWildcard.ts';
import { type LineCommand, NAMELESS, readBashLine } from './readBashLine.ts';
import { commandName, wrappedCommand } from './wrappedCommand.ts';

/** Gives the second text by which rules can name a command, made of the command's words. */
export type ShortForm = (words: readonly string[]) => string;

interface PolicyRules {
  lists: CommandPolicyLists;
  /** What happens to a command that no rule names. */
  fallback: CommandPolicyDecision;
  shortForm: ShortForm;
}

/** `sudo env sudo env ...` is no command that anybody runs; the limit keeps it from costing anything. */
const MAX_WRAPPERS = 8;

/** A line editor acts on these, so that the shell receives another line than the one that is judged. */
const CONTROL_CHARACTER = /[\x00-\x08\x0b-\x1f\x7f]/;

/** One refused command refuses the whole line, and one that is asked about makes the line a question. */
export function judgeLine(line: string, rules: PolicyRules): CommandPolicyDecision {
  // A terminal makes a line break of a carriage return.
  const { commands, isUncertain } = readBashLine(line.replaceAll('\r', '\n'));
  const decisions = (commands.length > 0 ? commands : [NAMELESS]).map((command) => judge(command, rules));
  if (isUncertain || CONTROL_CHARACTER.test(line)) decisions.push(judgeUnseen(rules));
  return strictest(decisions);
}

/** What happens to a command that may be any. */
function judgeUnseen(rules: PolicyRules): CommandPolicyDecision {
  const { allowlist, denylist, asklist } = rules.lists;
  const runsAll = rules.fallback === 'allow' || allowlist.includes('*');
  if (runsAll && denylist.length + asklist.length === 0) return 'allow';
  return strictest([judge(NAMELESS, rules), 'ask']);
}

function strictest(decisions: readonly CommandPolicyDecision[]): CommandPolicyDecision {
  return (['deny', 'ask'] as const).find((decision) => decisions.includes(decision)) ?? 'allow';
}

/**
 * What the shell ends up running, without quotes and behind `sudo` and the like, can refuse or question a command, but
 * never allow it: whoever allows `ls *` has not allowed `sudo ls`.
 */
function judge({ written, meant, isTimed }: LineCommand, rules: PolicyRules): CommandPolicyDecision {
  const { lists, fallback, shortForm } = rules;
  const toTexts = (words: readonly string[]) => [words.join(' '), shortForm(words)];
  const texts = [...toTexts(written), ...(isTimed ? toTexts(['time', ...written]) : [])];
  const runTexts = new Set(texts);
  let words: string[] | undefined = meant;
  for (let depth = 0; words && depth <= MAX_WRAPPERS; depth++) {
    for (const form of [words, words.with(0, commandName(words))]) {
      for (const text of toTexts(form)) runTexts.add(text);
    }
    words = wrappedCommand(words);
  }
  if (matches(runTexts, lists.denylist)) return 'deny';
  if (matches(runTexts, lists.asklist)) return 'ask';
  const decision = matches(texts, lists.allowlist) ? 'allow' : fallback;
  return words && decision === 'allow' ? judgeUnseen(rules) : decision;
}

function matches(texts: Iterable<string>, rules: readonly string[]): boolean {
  const all = [...texts];
  return rules.some((rule) => all.some((text) => matchWildcard(text, rule)));
}
