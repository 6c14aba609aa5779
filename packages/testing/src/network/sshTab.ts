import type { TestContext } from 'node:test';
import type { SSHBackend } from '@tovrel/backend/services/ssh/SSHBackend.ts';
import type { SshConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { SshServer } from './sshServer.ts';

export interface SshTab {
  readonly id: string;
  /** The exit codes reported so far. */
  readonly exits: readonly number[];
  /** Everything printed so far. */
  output(): string;
  /** Answers the output up to the end of the first match, which is then used up; fails when the session ends first. */
  until(pattern: RegExp): Promise<string>;
  /** Resolves with the exit code when the session ends. */
  ended(): Promise<number>;
  /** Types a command and answers its output, once the shell has reported its end with `exitCode`. */
  run(command: string, exitCode?: number): Promise<string>;
}

let tabs = 0;

/** Opens an SSH tab on a test server, as its user with a password unless `overrides` say otherwise. */
export async function openSshTab(
  t: TestContext,
  backend: SSHBackend,
  server: Pick<SshServer, 'host' | 'port' | 'password'>,
  overrides: Partial<SshConnectionConfig> = {},
): Promise<SshTab> {
  const id = await backend.spawn({
    type: 'ssh',
    id: `ssh-${++tabs}`,
    title: t.name,
    cols: 120,
    rows: 24,
    host: server.host,
    port: server.port,
    username: 'alice',
    authMethod: 'password',
    password: server.password,
    ...overrides,
  });
  t.after(() => backend.kill(id));

  let output = '';
  let used = 0;
  const exits: number[] = [];
  let wake = () => {};
  backend.onData(id, (text) => {
    output += text;
    wake();
  });
  backend.onExit(id, (code) => {
    exits.push(code);
    wake();
  });
  const change = () =>
    new Promise<void>((resolve) => {
      const earlier = wake;
      wake = () => {
        earlier();
        resolve();
      };
    });

  const until = async (pattern: RegExp): Promise<string> => {
    while (true) {
      const unread = output.slice(used);
      const match = pattern.exec(unread);
      if (match) {
        const end = match.index + match[0].length;
        used += end;
        return unread.slice(0, end);
      }
      if (exits.length > 0) throw new Error(`The session ended before ${pattern} was printed:\n${output}`);
      await change();
    }
  };
  return {
    id,
    exits,
    output: () => output,
    until,
    ended: async () => {
      while (exits[0] === undefined) await change();
      return exits[0];
    },
    run: (command, exitCode = 0) => {
      backend.write(id, `${command}\r`);
      return until(new RegExp(`korvash_precmd;ec=${exitCode};.*?\\x07`));
    },
  };
}
