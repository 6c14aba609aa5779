import { getBashParser } from './bashParser.ts';
import type { CommandPolicyEntry, ShortForm } from './CommandPolicyEntry.ts';
import { findCommands } from './findCommands.ts';
import { unquoteWord } from './unquoteWord.ts';
import { wrappedCommand } from './wrappedCommand.ts';

/** `sudo env sudo env ...` is no command that anybody runs; the limit keeps it from costing anything. */
const MAX_WRAPPERS = 8;

/** Takes every command of the line that the shell would run, in pipelines, compounds and substitutions too. */
export async function parseCommandEntries(
  command: string,
  shortForm: ShortForm,
): Promise<CommandPolicyEntry[]> {
  const parser = await getBashParser();
  return findCommands(parser, command)
    .filter((tokens) => tokens.length > 0)
    .map((tokens) => toEntry(tokens, shortForm));
}

function toEntry(tokens: string[], shortForm: ShortForm): CommandPolicyEntry {
  const patterns = toPatterns(tokens, shortForm);
  const runs = new Set<string>();
  let words: string[] | undefined = tokens.map(unquoteWord);
  for (let depth = 0; words && depth <= MAX_WRAPPERS; depth++) {
    for (const pattern of toPatterns(words, shortForm)) runs.add(pattern);
    words = wrappedCommand(words);
  }
  for (const pattern of patterns) runs.delete(pattern);
  return runs.size > 0 ? { patterns, runs: [...runs] } : { patterns };
}

function toPatterns(tokens: readonly string[], shortForm: ShortForm): string[] {
  const full = tokens.join(' ');
  const short = shortForm(tokens);
  return short === undefined || short === full ? [full] : [full, short];
}
