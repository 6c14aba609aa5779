import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { openShellTab } from '@tovrel/testing/openShellTab.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openWinrmTab, winrmTabConfig } from '@tovrel/testing/wsman/openWinrmTab.ts';
import { startWinrmHost } from '@tovrel/testing/wsman/startWinrmHost.ts';
import { startWsmanServer } from '@tovrel/testing/wsman/wsmanServer.ts';
import { runCommand } from '../AgentHelper/tools/terminalTools.ts';

const skip = lacks('winrm-host');
const PSRP = { transport: 'psrp' } as const;

/** Each goes on where the last one has left the runspace. The host is no Windows, so its paths are others. */
const COMMANDS: [command: string, exitCode: number, stdout: string | RegExp, stderr?: string | RegExp][] = [
  ['"a"; "b`nc"; ""; $null; 5', 0, 'a\nb\nc\n\n5\n'],
  ['\'_x0041_ <&> "ü" 😀\'', 0, '_x0041_ <&> "ü" 😀\n'],
  ['cd /usr; $pwd.Path', 0, '/usr\n'],

  ['sh -c "echo out; exit 3"', 3, 'out\n'],
  ['sh -c "exit 3"; "went on"', 0, 'went on\n'],
  ['$LASTEXITCODE', 0, '3\n'],
  ['exit 4', 4, ''],
  ['sh -c "echo fetching >&2"', 0, '', 'fetching\n'],
  ['Get-Item nope', 1, '', /^Cannot find path '\/usr\/nope'/],
  ['Get-Item nope; "went on"', 0, 'went on\n', /nope/],
  ['Get-Item nope -ErrorAction SilentlyContinue', 1, ''],
  ['cd bin; throw "why"; "never"', 1, '', 'why\n'],
  ['unheard-of', 1, '', /'unheard-of' is not recognized/],
  ['if (', 1, '', /^At line:1 char:5\n.*Missing condition/s],

  [
    'Write-Host -NoNewline "one "; Write-Host two; "three"; Write-Warning four; Write-Verbose no; Write-Information 5',
    0,
    'one two\nthree\nWARNING: four\n5\n',
  ],
  [
    '[pscustomobject]@{ Name = "a"; Size = 1 }, [pscustomobject]@{ Name = "b" }',
    0,
    /\nName +Size\n-+ +-+\na +1\nb *\n/,
  ],
  ['function f { "log" | Out-Host; 5 }; $x = f; "x is $x"', 0, 'log\nx is 5\n'],
  ['"x" * 200; 1..50 -join " " | Select-Object Length', 0, /^x{200}\n\nLength\n/],

  ['using namespace System.IO; [Path]::GetFileName("/a/b")', 0, 'b\n'],
  ['param($a = 1) "a is $a" # so far', 0, 'a is 1\n'],
  ['$kept = 1; return "back"', 0, 'back\n'],
  ['$kept', 0, '1\n'],
];

const DIRECTORIES: [command: string, directory: string][] = [
  ['cd /d /usr/share', '/usr/share'],
  ['Push-Location /', '/'],
  ['cd /var/l*b; Get-ChildItem | Out-Null', '/var/lib'],
  ['cd -', '/'],
  ['Pop-Location', '/usr/share'],
  ['sl -Path ..', '/usr'],
  ['cd nowhere', '/usr'],
  ['cd bin; exit 1', '/usr/bin'],
];

test('PowerShell tells how each command went, what a window would show, and where it has ended', {
  skip,
}, async (t) => {
  const host = await startWinrmHost(t, 'basic too');
  const { backend, id, run } = await openWinrmTab(t, host, PSRP);
  const agrees = (text: string, expected: string | RegExp) =>
    typeof expected === 'string' ? text === expected : expected.test(text);
  for (const [command, exitCode, stdout, stderr = ''] of COMMANDS) {
    const result = await run(command);
    assert.ok(
      result.exitCode === exitCode && agrees(result.stdout, stdout) && agrees(result.stderr, stderr),
      `${command}\n${JSON.stringify(result)}`,
    );
  }
  for (const [command, directory] of DIRECTORIES) {
    await run(command);
    assert.equal(backend.getCwd(id), directory, command);
    assert.equal((await run('$pwd.Path')).stdout, `${directory}\n`, command);
  }
  await run("$ExecutionContext.SessionState.LanguageMode = 'ConstrainedLanguage'");
  const { exitCode, stdout, stderr } = await run('"ran"');
  assert.deepEqual([exitCode, stdout], [1, '']);
  assert.match(stderr, /only signed scripts/);
});

/** What a playbook branches on. Some leave something that the next one finds. */
const ENDS = [
  'sh -c "exit 3"',
  'sh -c "exit 3"',
  'if ($LASTEXITCODE) { throw "the step before has failed" }',
  'Get-Item nope',
  'Get-Item nope; "went on"',
  'Get-Item nope -ErrorAction Ignore',
  'sh -c "echo why >&2; exit 4"; Get-Item nope -ErrorAction SilentlyContinue',
  'sh -c "exit 5" 2>&1',
  'sh -c "echo why >&2; exit 6" 2>&1',
  'sh -c "echo fetching >&2"',
  'return 1',
  'Set-StrictMode -Version Latest',
  '$unheardOf',
  '"done"',
];

test('a command has the exit code that a PowerShell tab would report', { skip }, async (t) => {
  const host = await startWinrmHost(t, 'basic too');
  const { run } = await openWinrmTab(t, host, PSRP);
  const tab = await openShellTab(t, { shell: 'pwsh' });
  for (const command of ENDS) {
    const [, exitCode] = await tab.run(command);
    assert.equal((await run(command)).exitCode, exitCode, command);
  }
});

test('Ctrl+C ends the running command and leaves its runspace, unless the command does not listen', {
  skip,
}, async (t) => {
  const host = await startWinrmHost(t, 'basic too');
  const { backend, id, shown, run } = await openWinrmTab(t, host, PSRP);
  const interrupt = async (command: string) => {
    const running = run(`"begun"; ${command}`);
    await waitFor('the command', () => shown.at(-1) === 'begun\r\n');
    backend.write(id, '\x03');
    return running;
  };
  await run('$kept = 1');
  for (const command of ['Start-Sleep 1000', 'sh -c "sleep 1000"', 'while (1) {}']) {
    const { exitCode, stdout } = await interrupt(command);
    assert.deepEqual([exitCode, stdout], [1, 'begun\n'], command);
    assert.deepEqual(await run('$kept'), { exitCode: 0, stdout: '1\n', stderr: '' });
  }
  // As one that waits for a share whose host is gone.
  await assert.rejects(interrupt('[Threading.Thread]::Sleep(60000)'), /did not end/);
  assert.match(shown.at(-1)!, /did not end/);
  assert.match((await run('"next"')).stderr, /^PowerShell had to begin anew/);
});

test('a tab stays usable and in its directory after long outputs and commands that were given up', {
  skip,
}, async (t) => {
  const powerShell = await startWinrmHost(t, 'basic too');
  const gateway = await startWsmanServer(t, { powerShell, clockSpeed: 100 });
  const { shown, run } = await openWinrmTab(t, gateway.address, PSRP);
  const isUsable = async () => assert.equal((await run('$pwd.Path')).stdout, '/usr/lib\n');
  await run('cd /usr/lib');
  assert.equal((await run('1..20000')).stdout.length, 108_894);
  await isUsable();
  assert.equal((await run('"x" * 5MB')).stdout.length, 5 * 1024 ** 2 + 1);
  await isUsable();
  await assert.rejects(run('cd /; Start-Sleep 1000', 500), /timed out after 500ms/);
  await isUsable();

  const caller = new AbortController();
  const running = run('"begun"; Start-Sleep 1000', undefined, caller.signal);
  // The host is asked for news again and again, and passes on at once what it has.
  await gateway.until(() => shown.at(-1) === 'begun\r\n');
  const { openShells } = gateway;
  caller.abort();
  await assert.rejects(running, { name: 'AbortError' });
  // What its caller has given up does not run on beside the next command.
  assert.equal(gateway.openShells, openShells - 1);
  await isUsable();
});

test('a script runs once, whatever happens to its runspace', { skip }, async (t) => {
  const powerShell = await startWinrmHost(t, 'basic too');
  const gateway = await startWsmanServer(t, { powerShell });
  const { backend, id, run } = await openWinrmTab(t, gateway.address, PSRP);
  const log = join(temporaryDirectory(t), 'log');
  const greet = `Add-Content '${log}' greet; "hello"`;
  const greets = async () => {
    assert.equal((await run(greet)).stdout, 'hello\n');
    assert.equal(readFileSync(log, 'utf8'), 'greet\n');
    rmSync(log);
  };
  await greets();
  await gateway.dropShells();
  await greets();
  for (let times = 0; times < 2; times++) gateway.refuseNext('Command', { reason: 'Too long.' });
  await assert.rejects(run(greet), /Command failed: HTTP 500 — Too long\./);
  assert.ok(!existsSync(log));
  await greets();
  // Nobody knows how far this one has come, and it may go on.
  gateway.cutNext('Command');
  await assert.rejects(run(greet), /was lost before its answer came \(ECONNRESET\)/);
  await waitFor('the script', () => existsSync(log));
  rmSync(log);
  await greets();
  backend.kill(id);
  await gateway.until(() => gateway.openShells === 0);
});

test('a runspace keeps what it holds while the way to its host is cut', { skip }, async (t) => {
  const host = await startWinrmHost(t);
  const relay = await startTcpRelay(host.port);
  const { port } = relay;
  const { run } = await openWinrmTab(t, { ...host, port }, { ...PSRP, auth: 'ntlm' });
  await run('$count = 1');
  // Nothing here has had the time to hear of it.
  relay.cut();
  assert.equal((await run('($count++); $count')).stdout, '1\n2\n');
  await relay.close();
  await assert.rejects(run('$count++'), { code: 'ECONNREFUSED' });
  const laterRelay = await startTcpRelay(host.port, { port });
  t.after(() => laterRelay.close());
  assert.equal((await run('$count')).stdout, '2\n');
});

test('the first result of a new runspace says that the variables are gone', { skip }, async (t) => {
  const powerShell = await startWinrmHost(t, 'basic too');
  const gateway = await startWsmanServer(t, { powerShell });
  const { shown, run } = await openWinrmTab(t, gateway.address, PSRP);
  const losses = [
    () => gateway.dropShells(),
    () => assert.rejects(run('Start-Sleep 1000', 500)),
    () => {
      gateway.cutNext('Command');
      return assert.rejects(run('1'));
    },
  ];
  for (const lose of losses) {
    assert.deepEqual(await run('$kept = 1'), { exitCode: 0, stdout: '', stderr: '' });
    await lose();
    const { exitCode, stdout, stderr } = await run('"kept: $kept"');
    assert.deepEqual([exitCode, stdout], [0, 'kept: \n']);
    assert.match(stderr, /^PowerShell had to begin anew .*without the variables/);
    assert.match(shown.at(-1)!, /begin anew/);
  }
});

test('a command does not run elsewhere when the directory of its tab is gone', { skip }, async (t) => {
  const powerShell = await startWinrmHost(t, 'basic too');
  const gateway = await startWsmanServer(t, { powerShell });
  const { backend, id, run } = await openWinrmTab(t, gateway.address, PSRP);
  await run('$gone = New-Item -ItemType Directory "/tmp/gone-$PID"; cd $gone');
  const directory = backend.getCwd(id)!;
  await run('cd /; Remove-Item $gone; New-PSDrive gone FileSystem / | Out-Null; cd gone:/usr');
  assert.notEqual(backend.getCwd(id), directory);
  await gateway.dropShells();
  const result = await run('"ran"');
  assert.deepEqual([result.exitCode, result.stdout], [1, '']);
  assert.match(result.stderr, /Cannot find drive.*'gone'/);
  assert.doesNotMatch(backend.getCwd(id)!, /^gone:/);
  assert.equal((await run('"ran"')).stdout, 'ran\n');
});

test('the agent runs commands on a Windows host as it is installed', { skip }, async (t) => {
  const host = await startWinrmHost(t);
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  // The first command comes before the connection is proven.
  await terminalService.createTerminal(winrmTabConfig(host, { ...PSRP, auth: 'ntlm' }));
  t.after(() => terminalService.kill('w'));
  const { context } = createToolContext(terminalService);
  const answer = await runCommand({ tabIdOrName: 'Windows', command: '"up"; sh -c "exit 5"' }, context);
  assert.match(answer, /up/);
  assert.match(answer, /exit.?code\W+5/i);
  assert.match(terminalService.getBufferDelta('w', 0), /session ready to .*❯ "up"; sh.*up\r\n/s);
});
