import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RunCommandOptions } from '@tovrel/backend/services/terminal/commands/commandTasks.ts';
import { createTerminalService } from './createTerminalService.ts';
import { lacks, requirePrograms } from './lacks.ts';
import { startSshServer } from './network/sshServer.ts';
import { placeShell } from './placeShell.ts';
import { temporaryDirectory } from './temporaryDirectory.ts';

await requirePrograms('busybox', 'fish', 'sqlite3', 'tcsh', 'tmux', 'zsh');

/** A shell as somebody has it, on this machine or behind an SSH server. */
export interface ShellPlace {
  /** A program on the path. Other versions than the machine's have names like "bash-3.2" and "fish4" there. */
  shell: string;
  isRemote?: boolean;
  /** More lines for the configuration of the SSH server. */
  config?: string[];
  startFiles?: Record<string, string>;
}

/** Versions of bash that hosts have, as far as this machine has them as well: macOS has the first one. */
export const OTHER_BASHES = ['bash-3.2', 'bash-4.2', 'bash-4.4', 'bash-5.0', 'bash-5.1', 'bash-5.3'].filter(
  (shell) => !lacks(shell),
);

export async function until(condition: () => boolean | Promise<boolean>): Promise<void> {
  while (!(await condition())) await sleep(10);
}

/** Opens a tab with that shell, which finds the given start files in a home of its own. */
export async function openShellTab(t: TestContext, { shell, isRemote, config, startFiles = {} }: ShellPlace) {
  const service = createTerminalService();
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('tab'));
  const directory = temporaryDirectory(t);
  const program = placeShell(t, shell);
  const server = isRemote ? await startSshServer({ users: { alice: program }, config }) : undefined;
  t.after(() => server?.close());
  const home = server?.homeOf('alice') ?? directory;
  const files = {
    '.zshrc': '',
    '.bash_profile': isRemote ? '. ~/.bashrc' : '',
    '.bashrc': '',
    // Without them fish reads all manuals of the machine at its first start.
    '.local/share/fish/generated_completions/true.fish': '',
    ...startFiles,
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), text);
  }
  const tab = { id: 'tab', title: 'tab', cols: 80, rows: 24 };
  if (!server) process.env.HOME = home;
  await service.createTerminal(
    server
      ? {
          ...tab,
          type: 'ssh',
          host: server.host,
          port: server.port,
          username: 'alice',
          authMethod: 'password',
          password: server.password,
        }
      : { ...tab, type: 'local', shell: program, cwd: home },
  );
  await until(() => service.getDisplayTerminals()[0].runtimeState === 'ready');
  const run = async (command: string, options?: RunCommandOptions) => {
    const { stdoutDelta, exitCode } = await service.runCommandAndWait('tab', command, options);
    return [stdoutDelta, exitCode];
  };
  const refusal = (command: string) =>
    run(command, { lineLimitMs: 0 }).then(String, ({ message }: Error) => message);
  const screen = () => service.getRecentOutput('tab');
  /** Types as a user does, and waits until the screen shows that it has arrived. */
  const type = async (keys: string, shown: RegExp) => {
    service.write('tab', keys);
    await until(() => shown.test(screen()));
  };
  const { now } = Date;
  let awayMs = 0;
  /** Whoever has typed leaves the tab for a minute. */
  const leave = () => {
    awayMs += 60_000;
    t.mock.method(Date, 'now', () => now() + awayMs);
  };
  /** Leaves something in the background that prints behind the prompt, which is not drawn anew. */
  const runWithLateJob = async () => {
    const result = run('(until [ -e ~/go ]; do sleep 0.05; done; echo la""te) & printf out');
    await until(() => /^out.*[$#]/m.test(screen()));
    writeFileSync(join(home, 'go'), '');
    await until(() => screen().includes('late'));
    const answer = await result;
    // With the next line the shell tells that the job is done.
    assert.match(String(await run('true')), /Done/);
    return answer;
  };
  return { service, home, run, runWithLateJob, refusal, type, leave, screen };
}
