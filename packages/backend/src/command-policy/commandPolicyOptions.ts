import { join } from 'node:path';
import type { PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { prefix } from './BashArity.ts';
import type { CommandPolicyStoreOptions } from './FileCommandPolicyStore.ts';
import type { ShortForm } from './judgeLine.ts';

export type CommandPolicyHost = 'headless' | 'desktop';

const SYNTAX_NOTE =
  "Wildcard rules: '*' matches any characters, '?' matches one character. A trailing ' *' (space + star) matches both the command alone and the command with args. Examples: 'ls *' matches 'ls' and 'ls -la'; 'ls' matches only 'ls'; 'ls -la' matches only that exact command.";

/**
 * Where the hosts differ. A rule that names a command's first word covers every use of it on the headless server; on
 * the desktop it covers the bare command, since the second text there ends in a star that no exact rule can match.
 */
const HOSTS: Record<CommandPolicyHost, { shortForm: ShortForm; defaultFileContent: PlainObject }> = {
  headless: {
    shortForm: ([name = '']) => name,
    defaultFileContent: {},
  },
  desktop: {
    shortForm: (tokens) => `${prefix(tokens).join(' ')}*`,
    defaultFileContent: { __syntax_note: SYNTAX_NOTE },
  },
};

/** The command policy of a host whose stores lie in `directory`. */
export function commandPolicyOptions(host: CommandPolicyHost, directory: string): CommandPolicyStoreOptions {
  return { filePath: join(directory, 'command-policy.json'), ...HOSTS[host] };
}
