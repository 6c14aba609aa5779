import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { WinrmConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import type { ConsoleProgram } from '@tovrel/testing/wsman/wsmanHost.ts';
import {
  startWsmanServer,
  type WsmanServer,
  type WsmanServerOptions,
} from '@tovrel/testing/wsman/wsmanServer.ts';
import { runCommand } from '../AgentHelper/tools/terminalTools.ts';
import { WinRMBackend } from './WinRMBackend.ts';

const TRANSPORTS = ['http', 'psrp'] as const;

function configFor(server: WsmanServer, changes: Partial<WinrmConnectionConfig> = {}): WinrmConnectionConfig {
  const { host, port, user, password } = server;
  const tab = { type: 'winrm', id: 'w', title: 'Windows', cols: 80, rows: 24 } as const;
  return { ...tab, host, port, username: user, password, ...changes };
}

/** A command that both shells of the test host know. */
type Program = (print: (text: string) => void, ended: AbortSignal) => void | Promise<void>;

function hostWith(programs: Record<string, Program>): WsmanServerOptions {
  const entries = Object.entries(programs);
  return {
    directories: ['C:\\R&D', 'C:\\R&D\\new', 'D:\\Temp'],
    environment: { TEMP: 'D:\\Temp' },
    programs: Object.fromEntries(
      entries.map(([name, program]) => [
        name,
        async ({ stdout, ended }) => {
          await program((text) => stdout(`${text}\r\n`), ended);
          return 0;
        },
      ]),
    ),
    statements: Object.fromEntries(
      entries.map(([name, program]) => [
        name,
        ({ output, ended }) => program((text) => output(`<S>${text}</S>`), ended),
      ]),
    ),
  };
}

const untilAborted = (signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    if (signal.aborted) resolve();
    signal.addEventListener('abort', () => resolve());
  });

/** A tab without a terminal service, with everything that it has shown. */
async function openTab(
  t: TestContext,
  options: WsmanServerOptions,
  changes?: Partial<WinrmConnectionConfig>,
) {
  const server = await startWsmanServer(t, options);
  const backend = new WinRMBackend();
  const id = await backend.spawn(configFor(server, changes));
  t.after(() => backend.kill(id));
  const shown: string[] = [];
  const exits: number[] = [];
  backend.onExit(id, (code) => exits.push(code));
  await new Promise<void>((resolve) => {
    backend.onData(id, (data) => {
      shown.push(data);
      resolve();
    });
  });
  const run = (command: string, timeoutMs?: number) => backend.executeCommand(id, command, { timeoutMs });
  return { server, backend, id, shown, exits, run };
}

test('a tab is a log of its commands, each in the directory that the last one left', async (t) => {
  const dir: ConsoleProgram = ({ stdout }) => {
    stdout('für\r\n');
    // The network cuts wherever it likes, also within a character.
    for (const byte of Buffer.from('größe.txt')) stdout(Uint8Array.of(byte));
    stdout('\r\n');
    return 0;
  };
  const { server, backend, id, shown, run } = await openTab(t, { programs: { dir } });
  const address = /\d+\.\d+\.\d+\.\d+:\d+/;
  assert.equal(
    shown.join('').replace(address, 'HOST'),
    '\x1b[32m✔ WinRM session ready to HOST (WinRM command/response — Windows Server).\x1b[0m\r\n' +
      'Run commands with exec_command / run_fleet_command. ' +
      'Interactive TUI apps are not supported over WinRM/PSRP.\r\n',
  );
  shown.length = 0;
  const [listed, failed] = await Promise.all([run('dir'), run('nope')]);
  assert.deepEqual(listed, { stdout: 'für\r\ngröße.txt\r\n', stderr: '', exitCode: 0 });
  assert.equal(failed.exitCode, 9009);
  assert.equal(
    shown.join(''),
    '\r\n\x1b[36m❯ dir\x1b[0m\r\nfür\r\ngröße.txt\r\n\r\n\x1b[2m[exit 0]\x1b[0m\r\n' +
      "\r\n\x1b[36m❯ nope\x1b[0m\r\n\x1b[33m'nope' is not recognized as an internal or external command.\r\n" +
      '\x1b[0m\r\n\x1b[2m[exit 9009]\x1b[0m\r\n',
  );
  assert.equal(backend.getCwd(id), 'C:\\Users\\alice');
  await assert.rejects(run('dir\ndir'), /one command line at a time/);
  assert.deepEqual(server.ran, ['dir', 'nope']);
});

for (const transport of TRANSPORTS) {
  test(`directories with awkward names are followed over ${transport}`, async (t) => {
    const { server, backend, id, run } = await openTab(t, hostWith({ dir: () => {} }), { transport });
    const cases: [command: string, exitCode: number, directory: string][] = [
      [transport === 'psrp' ? 'cd $env:TEMP' : 'cd %TEMP%', 0, 'D:\\Temp'],
      ['cd "C:\\R&D"', 0, 'C:\\R&D'],
      ['cd new', 0, 'C:\\R&D\\new'],
      ['cd missing', 1, 'C:\\R&D\\new'],
      [transport === 'psrp' ? 'cd ..; dir' : 'cd .. & dir', 0, 'C:\\R&D\\new'],
    ];
    for (const [command, exitCode, directory] of cases) {
      assert.equal((await run(command)).exitCode, exitCode, command);
      assert.equal(backend.getCwd(id), directory, command);
    }
    assert.deepEqual(server.ran, ['dir']);
  });

  test(`a command that is silent for long ends when it ends over ${transport}`, async (t) => {
    let patience = 0;
    const host = hostWith({
      install: async (print) => {
        // The host has had nothing to tell several times in a row by then.
        const before = server.requests.length;
        await server.until(() => server.requests.length > before + 5);
        patience = server.requests.at(-1)!.seconds;
        print('installed');
      },
    });
    const { server, run } = await openTab(t, { ...host, clockSpeed: 10_000 }, { transport });
    assert.match((await run('install')).stdout, /^installed\r?\n$/);
    assert.deepEqual(server.ran, ['install']);
    // The connection itself is given up after 30 seconds of silence.
    assert.ok(patience < 30);
  });

  test(`a command runs once, whatever happens to its shell over ${transport}`, async (t) => {
    const host = hostWith({
      greet: (print) => print('hello'),
      install: (_print, ended) => untilAborted(ended),
    });
    const { server, backend, id, run } = await openTab(t, host, { transport });
    const ranSince = () => server.ran.splice(0);
    const greets = async () => {
      assert.match((await run('greet')).stdout, /^hello\r?\n$/);
      assert.deepEqual(ranSince(), ['greet']);
    };
    await greets();
    server.dropShells();
    await greets();
    server.refuseNext('Command', { reason: 'Too many operations.' });
    await greets();
    for (let times = 0; times < 2; times++) server.refuseNext('Command', { reason: 'Too long.' });
    await assert.rejects(run('greet'), /Command failed: HTTP 500 — Too long\./);
    assert.deepEqual(ranSince(), []);
    await greets();

    // Nobody knows how far these have come, and they may go on.
    await assert.rejects(run('install', 1), /command timed out after 1ms/);
    assert.deepEqual(ranSince(), ['install']);
    await greets();
    server.cutNext('Command');
    await assert.rejects(run('install'), { code: 'ECONNRESET' });
    assert.deepEqual(ranSince(), ['install']);
    await greets();
    // A gateway that gives up or answers nonsense may have passed the command on.
    for (const status of [504, 200]) {
      server.refuseNext('Command', { status });
      await assert.rejects(run('greet'), new RegExp(`Command failed: HTTP ${status}`));
      assert.deepEqual(ranSince(), []);
      await greets();
    }
    server.cutNext('Receive');
    await assert.rejects(run('greet'), { code: 'ECONNRESET' });
    assert.deepEqual(ranSince(), ['greet']);
    if (transport === 'http') server.refuseNext('Create', { reason: 'Too many shells.' });
    await greets();
    assert.equal(server.openShells, 6);

    const running = run('install');
    const waiting = run('greet');
    await server.until(() => server.ran.length > 0);
    backend.kill(id);
    await assert.rejects(running);
    await assert.rejects(waiting, { message: `WinRM session not found for ptyId=${id}` });
    await server.until(() => server.openShells === 0);
    assert.deepEqual(ranSince(), ['install']);
  });
}

test('a command does not run in another directory when that of its tab is gone', async (t) => {
  const directories = ['D:\\Temp'];
  const { server, run } = await openTab(t, { ...hostWith({ clean: () => {} }), directories });
  await run('cd D:\\Temp');
  directories.pop();
  const stderr = 'The system cannot find the path specified.\r\n';
  assert.deepEqual(await run('clean'), { stdout: '', stderr, exitCode: 1 });
  assert.deepEqual(server.ran, []);
  assert.equal((await run('cd C:\\Users\\alice')).exitCode, 0);
  assert.equal((await run('clean')).exitCode, 0);
});

test('PowerShell scripts have any length, and their errors a message', async (t) => {
  const long = 'long'.repeat(10_000);
  const host: WsmanServerOptions = {
    statements: {
      warn: ({ error }) => error('Disk is nearly full.'),
      stop: () => {
        throw new Error('Disk is full.');
      },
      set: ({ output }) => output('<Nil />'),
      [long]: ({ output }) => output('<S>long</S>'),
    },
  };
  const { shown, run } = await openTab(t, host, { transport: 'psrp' });
  shown.length = 0;
  assert.deepEqual(await run('warn; stop; set'), {
    stdout: '',
    stderr: 'Disk is nearly full.\nDisk is full.\n',
    exitCode: 1,
  });
  assert.equal(
    shown.join(''),
    '\r\n\x1b[36m❯ warn; stop; set\x1b[0m\r\n\x1b[33mDisk is nearly full.\r\nDisk is full.\r\n\x1b[0m',
  );
  assert.deepEqual(await run(`set; ${long}`), { stdout: 'long\n', stderr: '', exitCode: 0 });
});

test('a host that does not let the user in ends the tab with its reason', async (t) => {
  const { backend, id, shown, exits, run } = await openTab(t, {}, { password: 'wrong' });
  assert.match(shown.join(''), /✘ WinRM connection failed: 127\.0\.0\.1 refused the password of "alice"\./);
  assert.deepEqual([exits, backend.getInitializationState(id)], [[-1], 'failed']);
  await assert.rejects(run('dir'), { message: 'WinRM session is not connected (probe failed).' });
  assert.equal(await backend.getSystemInfo(id), undefined);
});

for (const transport of TRANSPORTS) {
  test(`the agent runs commands in a tab over ${transport}`, async (t) => {
    const server = await startWsmanServer(t, {
      programs: {
        'sc query': ({ stdout, stderr }) => {
          stdout('RUNNING\r\n');
          stderr('one is slow\r\n');
          return 5;
        },
      },
      statements: {
        'sc query': ({ output, error }) => {
          output('<S>RUNNING</S>');
          error('one is slow');
        },
      },
    });
    const terminalService = createTerminalService();
    terminalService.setRawEventPublisher(() => {});
    const named = Promise.withResolvers<void>();
    terminalService.setRawEventPublisher(() => {
      if (terminalService.getTerminalById('w')?.systemInfo) named.resolve();
    });
    // The first command comes before the connection is proven.
    await terminalService.createTerminal(configFor(server, { transport }));
    t.after(() => terminalService.kill('w'));
    const { context } = createToolContext(terminalService);
    const answer = await runCommand({ tabIdOrName: 'Windows', command: 'sc query' }, context);
    assert.match(answer, /RUNNING\r?\n\n?one is slow/);
    assert.match(
      terminalService.getBufferDelta('w', 0),
      /session ready to 127\.0\.0\.1:\d+ .*❯ sc query.*RUNNING\r\n/s,
    );

    await named.promise;
    const { systemInfo, remoteOs } = terminalService.getTerminalById('w')!;
    assert.deepEqual(
      [systemInfo?.hostname, systemInfo?.platform, remoteOs],
      ['WIN-TEST', 'win32', 'windows'],
    );
    terminalService.kill('w');
    await server.until(() => server.openShells === 0);
    assert.equal(server.ran.filter((command) => command === 'sc query').length, 1);
  });
}

test('a command goes on when its caller only stops waiting', async (t) => {
  const release = Promise.withResolvers<void>();
  const install = async (print: (text: string) => void) => {
    await release.promise;
    print('installed');
  };
  const server = await startWsmanServer(t, hostWith({ install }));
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  await terminalService.createTerminal(configFor(server));
  t.after(() => terminalService.kill('w'));

  const caller = new AbortController();
  const finished = Promise.withResolvers<string>();
  const waiting = terminalService.runCommandAndWait('w', 'install', {
    signal: caller.signal,
    interruptOnAbort: false,
    onFinished: ({ stdoutDelta }) => finished.resolve(stdoutDelta),
  });
  await server.until(() => server.ran.length > 0);
  caller.abort();
  assert.equal((await waiting).exitCode, -2);
  assert.equal(terminalService.getCommandTasks('w')[0]?.status, 'running');
  release.resolve();
  assert.equal(await finished.promise, 'installed\r\n');
});

for (const transport of TRANSPORTS) {
  test(`over ${transport} a command that its caller gives up ends on the host before the next one`, async (t) => {
    const seen: string[] = [];
    const hang: Program = async (_print, ended) => {
      await untilAborted(ended);
      seen.push('hang ended');
    };
    const server = await startWsmanServer(t, hostWith({ hang, undo: () => void seen.push('undone') }));
    const terminalService = createTerminalService();
    terminalService.setRawEventPublisher(() => {});
    await terminalService.createTerminal(configFor(server, { transport }));
    t.after(() => terminalService.kill('w'));

    const caller = new AbortController();
    const waiting = terminalService.runCommandAndWait('w', 'hang', { signal: caller.signal });
    await server.until(() => server.ran.includes('hang'));
    caller.abort();
    assert.equal((await waiting).exitCode, -2);
    assert.equal((await terminalService.runCommandAndWait('w', 'undo')).exitCode, 0);
    assert.deepEqual(seen, ['hang ended', 'undone']);
  });
}
