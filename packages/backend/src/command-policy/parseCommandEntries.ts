import { getBashParser } from './bashParser.ts';
import type { CommandPolicyEntry, ShortForm } from './CommandPolicyEntry.ts';
import { findCommands } from './findCommands.ts';
import { unquoteWord } from './unquoteWord.ts';
import { commandName, wrappedCommand } from './wrappedCommand.ts';

/** `sudo env sudo env ...` is no command that anybody runs; the limit keeps it from costing anything. */
const MAX_WRAPPERS = 8;

/** How many words of each possible command are compared with the rules; no rule names more. */
const MAX_POSSIBLE_WORDS = 20;

/** Builtins that take names of variables or compute numbers, and so run what a subscript among their words holds. */
const TAKES_SUBSCRIPTS =
  /^(declare|exit|export|let|local|printf|read|readonly|return|set|shift|test|typeset|unset|vared|wait)$/;
const SUBSCRIPT = /(?<![\\\w])[A-Za-z_]\w*\[/;

/** Takes every command of the line that the shell would run, in pipelines, compounds and substitutions too. */
export async function parseCommandEntries(
  command: string,
  shortForm: ShortForm,
): Promise<CommandPolicyEntry[]> {
  const { commands, behindKeywords, hasNamelessStatement, isUncertain, misreadLines } = findCommands(
    await getBashParser(),
    command,
  );
  const toEntries = (found: string[][]) =>
    found.filter((tokens) => tokens.length > 0).map((tokens) => toEntry(tokens, shortForm));
  const entries = toEntries(commands);
  for (const { patterns, runs, uncertain } of toEntries(behindKeywords)) {
    entries[0].runs?.push(...patterns, ...(runs ?? []));
    entries[0].uncertain ||= uncertain;
  }
  if (hasNamelessStatement || isUncertain) {
    const mayRun = toEntries(misreadLines.flatMap(possibleCommands)).flatMap(({ runs = [] }) => runs);
    entries.push({ patterns: [], mayRun, uncertain: isUncertain });
  }
  return entries;
}

/** Every word may begin a command, which ends at the next separator. */
function possibleCommands(line: string): string[][] {
  return line.split(/[;&|(){}`\n]/).flatMap((piece) => {
    const words = piece.match(/\S+/g) ?? [];
    return words.map((_, start) => words.slice(start, start + MAX_POSSIBLE_WORDS));
  });
}

function toEntry(tokens: string[], shortForm: ShortForm): CommandPolicyEntry {
  const runs = new Set<string>();
  let uncertain = false;
  let words: string[] | undefined = tokens.map(unquoteWord);
  for (let depth = 0; words && depth <= MAX_WRAPPERS; depth++) {
    const byName = words.with(0, commandName(words));
    for (const pattern of [words, byName].flatMap((form) => toPatterns(form, shortForm))) runs.add(pattern);
    uncertain ||= TAKES_SUBSCRIPTS.test(words[0]!) && words.some(computesSubscript);
    words = wrappedCommand(words);
  }
  return {
    patterns: toPatterns(tokens, shortForm),
    runs: [...runs],
    uncertain: uncertain || words !== undefined,
  };
}

function computesSubscript(word: string): boolean {
  const start = word.search(SUBSCRIPT);
  return start >= 0 && /\$\(|`/.test(word.slice(start));
}

function toPatterns(tokens: readonly string[], shortForm: ShortForm): string[] {
  const full = tokens.join(' ');
  const short = shortForm(tokens);
  return short === undefined || short === full ? [full] : [full, short];
}
