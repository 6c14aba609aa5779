/*
 * Turns the kind of host and its directory into the options of a FileCommandPolicyStore; the host
 * decides only the default content and nameCoversArguments, never the file name.
 */
import { join } from 'node:path';
import type { CommandPolicyStoreOptions } from './FileCommandPolicyStore.ts';

export type CommandPolicyHost = 'headless' | 'desktop';

const SYNTAX_NOTE =
  "Wildcard rules: '*' matches any characters, '?' matches one character. A trailing ' *' (space + star) matches both the command alone and the command with args. Examples: 'ls *' matches 'ls' and 'ls -la'; 'ls' matches only 'ls'; 'ls -la' matches only that exact command.";

/** The command policy of a host whose stores lie in `directory`. */
export function commandPolicyOptions(host: CommandPolicyHost, directory: string): CommandPolicyStoreOptions {
  const isDesktop = host === 'desktop';
  // Content already in the file wins over these defaults at each write, so a syntax note edited by
  // hand survives.
  return {
    filePath: join(directory, 'command-policy.json'),
    defaultFileContent: isDesktop ? { __syntax_note: SYNTAX_NOTE } : {},
    nameCoversArguments: !isDesktop,
  };
}
