/*
 * Drives whole WinRM tabs against a simulated WSMan server, whose programs are functions given by
 * the tests. `openTab` starts the server and a tab on it; the tests then run commands and compare
 * their results with what the tab has shown and with `server.ran`, the record of programs that the
 * host ran. That record is what proves the central rule, that a command is not run a second time
 * when its fate is unknown. Commands given to a tab together run one after another, which several
 * tests rely on.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { WinrmConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { HOUR_MS } from '@tovrel/shared/util/durations.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { openWinrmTab, winrmTabConfig } from '@tovrel/testing/wsman/openWinrmTab.ts';
import type { ConsoleProgram } from '@tovrel/testing/wsman/wsmanHost.ts';
import { startWsmanServer, type WsmanServerOptions } from '@tovrel/testing/wsman/wsmanServer.ts';
import { CTRL_C_EXIT } from '@tovrel/testing/wsman/wsmanShell.ts';

type Program = (print: (text: string) => void, ended: AbortSignal) => void | Promise<void>;

/**
 * Wraps plain functions as console programs: each printed text gets a CRLF, and the exit code is 0
 * once the function has finished. An async function therefore keeps its command running until its
 * promise resolves.
 */
function hostWith(programs: Record<string, Program>): WsmanServerOptions {
  const entries = Object.entries(programs).map(([name, program]): [string, ConsoleProgram] => [
    name,
    async ({ stdout, ended }) => {
      await program((text) => stdout(`${text}\r\n`), ended);
      return 0;
    },
  ]);
  // The ampersand in `C:\R&D` separates commands in cmd unless it is quoted, so these directories
  // also test the quoting.
  return {
    directories: ['C:\\R&D', 'C:\\R&D\\new', 'D:\\Temp'],
    environment: { TEMP: 'D:\\Temp' },
    programs: Object.fromEntries(entries),
  };
}

const untilAborted = (signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    // A listener added after the abort would not be called, so a signal that is already aborted
    // has to resolve here. Resolving twice does no harm.
    if (signal.aborted) resolve();
    signal.addEventListener('abort', () => resolve());
  });

async function openTab(
  t: TestContext,
  options: WsmanServerOptions,
  changes?: Partial<WinrmConnectionConfig>,
) {
  const server = await startWsmanServer(t, options);
  return { server, ...(await openWinrmTab(t, server.address, changes)) };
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
  // Emptied in place, because the tab goes on adding to this same array.
  shown.length = 0;
  // Both are started at once, yet the log below shows the second one only after the exit line of
  // the first.
  const [listed, failed] = await Promise.all([run('dir'), run('nope')]);
  assert.deepEqual(listed, { stdout: 'für\r\ngröße.txt\r\n', stderr: '', exitCode: 0 });
  // This is the exit code that cmd gives for a command it does not know.
  assert.equal(failed.exitCode, 9009);
  assert.equal(
    shown.join(''),
    '\r\n\x1b[36m❯ dir\x1b[0m\r\nfür\r\ngröße.txt\r\n\r\n\x1b[2m[exit 0]\x1b[0m\r\n' +
      "\r\n\x1b[36m❯ nope\x1b[0m\r\n\x1b[33m'nope' is not recognized as an internal or external command.\r\n" +
      '\x1b[0m\r\n\x1b[2m[exit 9009]\x1b[0m\r\n',
  );
  assert.equal(backend.getCwd(id), 'C:\\Users\\alice');
  // It is refused before it reaches the host, as the record below holds no second 'dir'.
  await assert.rejects(run('dir\ndir'), /one command line at a time/);
  assert.deepEqual(server.ran, ['dir', 'nope']);
});

test('a line of cmd tells where it has ended, which the tab does not show', async (t) => {
  const { server, backend, id, shown, run } = await openTab(t, hostWith({ dir: (print) => print('new') }));
  // The cases build on each other: `cd new` succeeds only because the tab is in `C:\R&D` by then,
  // and after `cd missing` it stays in `C:\R&D\new`.
  const cases: [command: string, exitCode: number, output: string, directory: string][] = [
    ['cd %TEMP%', 0, '', 'D:\\Temp'],
    ['cd "C:\\R&D"', 0, '', 'C:\\R&D'],
    ['cd', 0, 'C:\\R&D\r\n', 'C:\\R&D'],
    ['cd new', 0, '', 'C:\\R&D\\new'],
    ['cd missing', 1, '', 'C:\\R&D\\new'],
    ['cd .. & dir', 0, 'new\r\n', 'C:\\R&D'],
    ['cd new & dir & exit 3', 3, 'new\r\n', 'C:\\R&D'],
    ['dir', 0, 'new\r\n', 'C:\\R&D'],
  ];
  for (const [command, exitCode, output, directory] of cases) {
    const result = await run(command);
    assert.deepEqual([result.exitCode, result.stdout], [exitCode, output], command);
    assert.equal(backend.getCwd(id), directory, command);
    // `exit` ends the line before it can tell its directory. `cd new & dir & exit 3` thus leaves
    // the tab in `C:\R&D`, where it was before, and a note in stderr says that the directory is
    // unknown.
    assert.equal(/Nobody knows in which directory/.test(result.stderr), command.includes('exit'), command);
  }
  assert.deepEqual(server.ran, ['dir', 'dir', 'dir']);
  assert.doesNotMatch(shown.join(''), /korvash|errorlevel/);
});

test('a command that is silent for hours ends when it ends', async (t) => {
  // Bound to the original before the mock replaces it; a call to `performance.now()` within the
  // mock would call itself.
  const now = performance.now.bind(performance);
  let patience = 0;
  const host = hostWith({
    install: async (print) => {
      // The host has had nothing to tell several times in a row by then.
      const before = server.requests.length;
      await server.until(() => server.requests.length > before + 5);
      // `nextWait` makes of an idle limit of 30000 ms a wait of floor(30000 × 2 / 3 / 1000) = 20
      // seconds, which stays below the 30 of the last assertion.
      patience = server.requests.at(-1)!.seconds;
      // Ten hours pass at once. A run without `timeoutMs` has an infinite end, so the requests
      // must go on after the jump.
      t.mock.method(performance, 'now', () => now() + 10 * HOUR_MS);
      await server.until(() => server.requests.length > before + 10);
      print('installed');
    },
  });
  const { server, run } = await openTab(t, { ...host, clockSpeed: 10_000 });
  assert.equal((await run('install')).stdout, 'installed\r\n');
  assert.deepEqual(server.ran, ['install']);
  // The connection itself is given up after 30 seconds of silence.
  assert.ok(patience < 30);
});

test('a command does not run in another directory when that of its tab is gone', async (t) => {
  const directories = ['D:\\Temp'];
  const { server, run } = await openTab(t, { ...hostWith({ clean: () => {} }), directories });
  await run('cd D:\\Temp');
  // The server holds this same array, so the directory vanishes from the host while the tab still
  // counts on it.
  directories.pop();
  const stderr = 'The system cannot find the path specified.\r\n';
  assert.deepEqual(await run('clean'), { stdout: '', stderr, exitCode: 1 });
  assert.deepEqual(server.ran, []);
  // A tab whose directory is gone must still be able to leave it, or it could not be used again.
  assert.equal((await run('cd C:\\Users\\alice')).exitCode, 0);
  assert.equal((await run('clean')).exitCode, 0);
});

test('a host that does not let the user in ends the tab with its reason', async (t) => {
  const { backend, id, shown, exits, run } = await openTab(t, {}, { password: 'wrong' });
  assert.match(shown.join(''), /✘ WinRM connection failed: 127\.0\.0\.1 refused the password of "alice"\./);
  // The tab exits exactly once, with -1, although `openTab` itself does not fail.
  assert.deepEqual([exits, backend.getInitializationState(id)], [[-1], 'failed']);
  await assert.rejects(run('dir'), { message: 'WinRM session is not connected (probe failed).' });
  assert.equal(await backend.getSystemInfo(id), undefined);
});

test('Ctrl+C ends the running command, of which the output stays', async (t) => {
  const ping: Program = async (print, ended) => {
    print('Reply from 10.0.0.1');
    await untilAborted(ended);
  };
  const { backend, id, shown, run } = await openTab(t, hostWith({ 'ping -t': ping, dir: () => {} }));
  const running = run('ping -t');
  // Waits behind the ping, so that the test also shows that Ctrl+C ends the running command alone.
  const next = run('dir');
  // Without this the interrupt could come before the output that is expected to stay.
  await waitFor('the reply', () => shown.at(-1)?.startsWith('Reply'));
  backend.write(id, '\x03');
  assert.deepEqual(await running, { exitCode: CTRL_C_EXIT, stdout: 'Reply from 10.0.0.1\r\n', stderr: '' });
  assert.equal((await next).exitCode, 0);
});

test('a command goes on when its caller only stops waiting', async (t) => {
  // Holds the program back until the caller has gone, so the command is certain to be still
  // running at that moment.
  const release = Promise.withResolvers<void>();
  const install = async (print: (text: string) => void) => {
    await release.promise;
    print('installed');
  };
  const server = await startWsmanServer(t, hostWith({ install }));
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  await terminalService.createTerminal(winrmTabConfig(server.address));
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
  // The caller gets -2 because it stopped waiting; this is no exit code of the command, whose task
  // is still 'running'.
  assert.equal((await waiting).exitCode, -2);
  assert.equal(terminalService.getCommandTasks('w')[0]?.status, 'running');
  release.resolve();
  assert.equal(await finished.promise, 'installed\r\n');
});

test('a command that its caller gives up ends on the host before the next one', async (t) => {
  const seen: string[] = [];
  const hang: Program = async (_print, ended) => {
    await untilAborted(ended);
    seen.push('hang ended');
  };
  // `void` drops the number that `push` returns, as a program may return nothing but a promise.
  const { server, run } = await openTab(t, hostWith({ hang, undo: () => void seen.push('undone') }));
  const caller = new AbortController();
  const waiting = run('hang', undefined, caller.signal);
  await server.until(() => server.ran.includes('hang'));
  caller.abort();
  await assert.rejects(waiting, { name: 'AbortError' });
  // Asked for right after the abort. The order in `seen` proves that the host had ended `hang`
  // before this one began.
  assert.equal((await run('undo')).exitCode, 0);
  assert.deepEqual(seen, ['hang ended', 'undone']);
});

test('a command runs once, whatever happens to its shell', async (t) => {
  const host = hostWith({
    greet: (print) => print('hello'),
    install: (_print, ended) => untilAborted(ended),
  });
  const { server, backend, id, run } = await openTab(t, host);
  // Takes the entries out as it returns them, so each check sees only what has run since the last
  // one.
  const ranSince = () => server.ran.splice(0);
  // Shows after each mishap that the tab still works and that its next command runs exactly once.
  const greets = async () => {
    assert.match((await run('greet')).stdout, /^hello\r?\n$/);
    assert.deepEqual(ranSince(), ['greet']);
  };
  await greets();
  await server.dropShells();
  await greets();
  // A refusal with a reason proves that the command has not begun, so it may be sent again, and
  // the user notices nothing.
  server.refuseNext('Command', { reason: 'Too many operations.' });
  await greets();
  // The second refusal meets the repeated attempt, after which the tab gives up and reports the
  // reason.
  for (let times = 0; times < 2; times++) server.refuseNext('Command', { reason: 'Too long.' });
  await assert.rejects(run('greet'), /Command failed: HTTP 500 — Too long\./);
  assert.deepEqual(ranSince(), []);
  await greets();

  // Nobody knows how far these have come, and they may go on.
  await assert.rejects(run('install', 1), /command timed out after 1ms/);
  assert.deepEqual(ranSince(), ['install']);
  await greets();
  server.cutNext('Command');
  await assert.rejects(run('install'), /was lost before its answer came \(ECONNRESET\)/);
  // The host ran the command and only its answer was lost. A second attempt would show up here as
  // a second 'install'.
  assert.deepEqual(ranSince(), ['install']);
  await greets();
  // A gateway that gives up or answers nonsense may have passed the command on.
  for (const status of [504, 200]) {
    // Neither answer proves that the command was left undone, so it is not repeated, though this
    // server has not run it.
    server.refuseNext('Command', { status });
    await assert.rejects(run('greet'), new RegExp(`Command failed: HTTP ${status}`));
    assert.deepEqual(ranSince(), []);
    await greets();
  }
  server.cutNext('Receive');
  await assert.rejects(run('greet'), /was lost before its answer came \(ECONNRESET\)/);
  assert.deepEqual(ranSince(), ['greet']);
  server.refuseNext('Create', { reason: 'Too many shells.' });
  await greets();
  // Five runs have ended with their fate unknown: the timeout, the cut Command, 504, 200 and the
  // cut Receive. Each leaves its shell open, and the one in use makes six.
  assert.equal(server.openShells, 6);

  const running = run('install');
  const waiting = run('greet');
  await server.until(() => server.ran.length > 0);
  backend.kill(id);
  await assert.rejects(running);
  await assert.rejects(waiting, { message: `WinRM session not found for ptyId=${id}` });
  // Shells are closed after the kill has returned, so this has to wait. The abandoned ones must go
  // as well.
  await server.until(() => server.openShells === 0);
  // The waiting `greet` never reached the host.
  assert.deepEqual(ranSince(), ['install']);
});
