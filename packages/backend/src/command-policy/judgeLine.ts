import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import { parse } from 'unbash';
import { findCommands, type LineCommand, NAMELESS } from './findCommands.ts';
import { hidesCommands } from './hidesCommands.ts';
import { matchWildcard } from './matchWildcard.ts';
import { splitWindowsLine } from './splitWindowsLine.ts';
import { commandName, wrappedCommand } from './wrappedCommand.ts';

export interface PolicyRules extends CommandPolicyLists {
  /** What happens to a command that no rule names. */
  fallback: CommandPolicyDecision;
  /** A rule that is a command's name covers every use of it. */
  nameCoversArguments: boolean;
  /** The system on which the line would run. */
  os: RemoteOs | undefined;
}

/** `sudo env sudo env ...` is no command that anybody runs; the limit keeps it from costing anything. */
const MAX_WRAPPERS = 8;

/** A line editor acts on these, so that the shell receives another line than the one that is judged. */
const CONTROL_CHARACTER = /[\x00-\x08\x0b-\x1f\x7f]/;

/** These run an earlier line again; the second one is zsh's own. */
const RUNS_HISTORY = /^((command|builtin) )*(fc|r)( |$)/;

/** One refused command refuses the whole line, and one that is asked about makes the line a question. */
export function judgeLine(line: string, rules: PolicyRules): CommandPolicyDecision {
  // A terminal makes a line break of a carriage return.
  const text = line.replaceAll('\r', '\n');
  const script = rules.os === 'windows' ? undefined : parse(text);
  const commands = script ? findCommands(script) : splitWindowsLine(text);
  const repeats = commands.some(({ meant }) => RUNS_HISTORY.test(meant.join(' ')));
  const mayRunAny = repeats || CONTROL_CHARACTER.test(line) || (!!script && hidesCommands(script));
  if (mayRunAny || commands.length === 0) commands.push(NAMELESS);
  const decisions = new Set(commands.map((command) => judge(command, rules)));
  if (decisions.has('deny')) return 'deny';
  // Where no rule forbids anything, nothing can be hidden.
  const isInDoubt = mayRunAny && rules.denylist.length + rules.asklist.length > 0;
  return decisions.has('ask') || isInDoubt ? 'ask' : 'allow';
}

/**
 * What the shell ends up running, without quotes and behind `sudo` and the like, can refuse or question a command, but
 * never allow it: whoever allows `ls *` has not allowed `sudo ls`.
 */
function judge({ written, meant }: LineCommand, rules: PolicyRules): CommandPolicyDecision {
  const asRun = [...written];
  let words: string[] | undefined = meant;
  for (let depth = 0; words; depth++) {
    if (depth > MAX_WRAPPERS) return 'deny';
    asRun.push(words, words.with(0, commandName(words)));
    words = wrappedCommand(words);
  }
  const isListed = (forms: string[][], list: readonly string[]) => {
    const names = rules.nameCoversArguments ? forms.map(([name]) => name!) : [];
    const texts = [...new Set([...forms.map((form) => form.join(' ')), ...names])];
    return list.some((rule) => texts.some((text) => matchWildcard(text, rule, rules.os === 'windows')));
  };
  if (isListed(asRun, rules.denylist)) return 'deny';
  if (isListed(asRun, rules.asklist)) return 'ask';
  return isListed(written, rules.allowlist) ? 'allow' : rules.fallback;
}
