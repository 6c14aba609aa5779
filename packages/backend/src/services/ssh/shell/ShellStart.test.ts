import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { requirePrograms } from '@tovrel/testing/lacks.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openSshTab, type SshTab } from '@tovrel/testing/network/sshTab.ts';
import { startSwitchServer } from '@tovrel/testing/network/switchServer.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { until } from '@tovrel/testing/openShellTab.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SSHBackend } from '../SSHBackend.ts';
import { SshSession } from '../SshSession.ts';
import { SSH_TIMING } from '../sshTiming.ts';
import { ShellStart } from './ShellStart.ts';

await requirePrograms('mksh', 'tcsh', 'zsh');

const server = await startSshServer({
  users: {
    alice: '/bin/bash',
    lee: '/bin/bash',
    zoe: '/bin/zsh',
    dan: '/bin/dash',
    tom: '/usr/bin/tcsh',
    rob: '/bin/rbash',
    max: '/bin/mksh',
  },
});
after(() => server.close());

const backend = new SSHBackend();

/** Opens a tab with bash, whose start file holds `profile`. */
function openWithProfile(t: TestContext, profile: string, sshBackend = backend): Promise<SshTab> {
  const file = join(server.homeOf('alice'), '.bash_profile');
  writeFileSync(file, profile);
  t.after(() => rmSync(file));
  return openSshTab(t, sshBackend, server);
}

for (const [username, shell] of [
  ['alice', 'bash'],
  ['zoe', 'zsh'],
] as const) {
  test(`${shell} reports exit codes and directories`, async (t) => {
    const directory = join(server.homeOf(username), 'zwölf "Mönche" & 日本');
    mkdirSync(directory);
    const tab = await openSshTab(t, backend, server, { username });
    await tab.until(/korvash_precmd;ec=0;/);
    assert.equal(backend.getInitializationState(tab.id), 'ready');
    assert.equal(backend.hasShellIntegration(tab.id), true);
    assert.equal(backend.getCwd(tab.id), server.homeOf(username));

    await tab.run('(exit 3)', 3);
    await tab.run(`cd '${directory}'`);
    assert.equal(backend.getCwd(tab.id), directory);
    assert.equal(await backend.getHomeDir(tab.id), server.homeOf(username));
    assert.match(await tab.run('echo 日本'), /\x07日本\r\n/);

    backend.write(tab.id, 'exit 7\r');
    assert.equal(await tab.ended(), 7);
    assert.equal(backend.getInitializationState(tab.id), undefined);
  });
}

for (const [username, shell] of [
  ['dan', 'dash'],
  ['tom', 'tcsh'],
  ['rob', 'a restricted shell'],
  ['max', 'mksh'],
] as const) {
  test(`${shell} works without reporting its commands`, async (t) => {
    const tab = await openSshTab(t, backend, server, { username });
    await tab.until(/Initializing shell integration.*\x1b\[2J\x1b\[H.*[#>$] /s);
    assert.equal(backend.getInitializationState(tab.id), 'ready');
    assert.equal(backend.hasShellIntegration(tab.id), false);
    assert.doesNotMatch(tab.output(), /retrying/);
    backend.write(tab.id, 'expr 40 + 2\r');
    await tab.until(/42\r\n/);
  });
}

for (const prompt of ['sw1#', 'RP/0/RP0/CPU0:ios#', '<HUAWEI>', '(Cisco Controller) >', 'core1> ']) {
  test(`a switch with the prompt "${prompt}" is sent one line that it does not know, and shown as it is`, async (t) => {
    const device = await startSwitchServer(t, server, { prompt });
    const tab = await openSshTab(t, backend, device);
    await tab.until(/\x1b\[2J\x1b\[H\s*Authorized users only\s*/);
    assert.equal(backend.getInitializationState(tab.id), 'ready');
    assert.equal(backend.isPosixShell(tab.id), false);
    assert.equal(device.lines.length, 1);
    backend.write(tab.id, 'show clock\r');
    await tab.until(/^[^\r]*show clock\r\n12:00:00.123 UTC\r\n/);
    assert.doesNotMatch(tab.output(), /eval|retrying/);
  });
}

for (const [prompt, logins] of [
  ['sw1#', 2],
  ['FGT60 # ', 3],
] as const) {
  test(`a router at "${prompt}" that ends the connection with its second channel is asked for none by login ${logins}`, async (t) => {
    const device = await startSwitchServer(t, server, { prompt, isStrict: true });
    const service = createTerminalService({ backends: { ssh: backend } });
    t.after(() => service.kill('router'));
    const { host, port, password } = device;
    await service.createTerminal({
      ...{ type: 'ssh', id: 'router', title: 'router', cols: 80, rows: 24 },
      ...{ host, port, username: 'alice', authMethod: 'password', password },
    });
    await until(() => service.getTerminalById('router')?.runtimeState === 'ready');
    assert.equal(device.logins, logins);
    assert.equal(await service.execOnTerminal('router', 'uname'), null);
    await assert.rejects(service.listDirectory('router'), /^Error: This device has no files\.$/);
    const { stdoutDelta } = await service.runCommandAndWait('router', 'show clock');
    assert.equal(stdoutDelta, '12:00:00.123 UTC');

    const preset = await openSshTab(t, backend, device, { algorithmsPreset: 'cisco' });
    await preset.until(/only\s+\S+ ?#/);
    assert.equal(await backend.getSystemInfo(preset.id), undefined);
    assert.equal(await backend.execOnSession(preset.id, 'uname'), null);
    backend.write(preset.id, 'show clock\r');
    await preset.until(/UTC/);
    assert.deepEqual(preset.exits, []);
  });
}

test('Backspace takes a whole letter from a program that reads a line', async (t) => {
  const tab = await openSshTab(t, backend, server);
  await tab.until(/korvash_precmd;ec=0;/);
  backend.write(tab.id, 'read -r word; echo "<$word>"\r');
  await tab.until(/korvash_preexec/);
  backend.write(tab.id, 'Tür\x7f\x7f\r');
  await tab.until(/<T>/);
});

test('a line editor that another one replaces, at length and with words about it, gets no keys meanwhile', async (t) => {
  const replacing = String.raw`printf '\e[?2004h\e[?2004l\r'; sleep 1.5; printf 'updating keys... '; sleep 0.5
    IFS= read -rt 0.1 early; echo done`;
  const tab = await openWithProfile(t, replacing);
  await tab.until(/korvash_precmd;ec=0;/);
  assert.match(await tab.run('echo "early: <$early>"'), /early: <>/);
});

test("the user's own prompt command still sees the exit code, and the history stays clean", async (t) => {
  const tab = await openWithProfile(t, `PROMPT_COMMAND='echo "status $?"'`);
  await tab.until(/status 0/);
  await tab.run('(exit 5)', 5);
  await tab.until(/status 5/);
  assert.doesNotMatch(await tab.run('history'), /base64/);
});

test('the history of a zsh that writes each line at once holds what the user has run, and nothing else', async (t) => {
  const plain = await openSshTab(t, backend, server, { username: 'zoe' });
  await plain.until(/korvash_precmd;ec=0;/);
  await plain.run('echo without a file');
  assert.match(await plain.run('fc -ln 1'), /\x07echo without a file\r\n/);

  const home = server.homeOf('zoe');
  const [startFile, history, behind] = ['.zshrc', 'history', 'behind'].map((name) => join(home, name)) as [
    string,
    string,
    string,
  ];
  t.after(() => [startFile, history, behind].map((file) => rmSync(file)));
  const earlier =
    ': 1600000000:5;for i in 1 2; do\\\n  echo "$i"\\\ndone\necho plain\n: 1600000001:0;echo last\n';
  writeFileSync(behind, ': 1600000002:0;echo "Maß of another shell"\n');
  for (const lock of ['no_hist_fcntl_lock', 'hist_fcntl_lock']) {
    writeFileSync(
      startFile,
      `setopt share_history ${lock}; HISTFILE=~/history HISTSIZE=100 SAVEHIST=100
preexec() { cat ~/behind >>~/history; unfunction preexec; }`,
    );
    writeFileSync(history, earlier);
    const tab = await openSshTab(t, backend, server, { username: 'zoe' });
    await tab.until(/korvash_precmd;ec=0;/);
    assert.equal(readFileSync(history, 'utf8'), earlier + readFileSync(behind, 'utf8'));
    assert.match(await tab.run('fc -ln 1'), /echo last\r\n/);
    assert.doesNotMatch(await tab.run('fc -ln 1'), /korvash:/);
  }
});

test('a prompt command that an administrator has locked stays, and commands are followed', async (t) => {
  const tab = await openWithProfile(t, `readonly PROMPT_COMMAND='echo "logged $?"'; export PS1='own$ '`);
  await tab.until(/logged 0/);
  assert.match(await tab.run('(exit 5)', 5), /logged 5/);
  await tab.until(/own\$ /);
  backend.write(tab.id, 'sh\r');
  assert.doesNotMatch(await tab.until(/sh\r\n.*own\$ /s), /not found|substitution/);
});

test('a shell that shows whatever it runs is not taken for one without a terminal', async (t) => {
  const tab = await openWithProfile(t, 'set -x');
  await tab.until(/korvash_precmd;ec=0;/);
  assert.equal(backend.hasTerminal(tab.id), true);
});

test('a start file that misses a script costs the shell neither its hooks nor its first screen', async (t) => {
  const tab = await openWithProfile(t, 'setup.sh');
  await tab.until(/korvash_precmd;ec=0;/);
  await tab.run('(exit 3)', 3);
  assert.doesNotMatch(tab.output(), /korvash:|setup/);
});

test('a shell that can start no processes is handed over at once, with its own complaint', async (t) => {
  const fullServer = await startSshServer({
    users: { alice: '/bin/bash', zoe: '/bin/zsh' },
    unprivileged: true,
  });
  t.after(() => fullServer.close());
  // Bash tries again for 15 seconds before it says so.
  const complaint = 'echo "-bash: fork: Resource temporarily unavailable"';
  for (const [username, file, profile] of [
    ['alice', '.bash_profile', `ulimit -u 1; ${complaint}`],
    ['zoe', '.zprofile', 'ulimit -u 1'],
  ] as const) {
    writeFileSync(join(fullServer.homeOf(username), file), profile);
    const tab = await openSshTab(t, backend, fullServer, { username });
    await tab.until(/\x1b\[H.*can start no programs \(".*: fork.* unavailable"\).*[$%] /s);
    assert.doesNotMatch(tab.output(), /retrying/);
    assert.equal(backend.hasShellIntegration(tab.id), false);
  }
});

test('the shell does not wait for questions to the machine, for which a server reads slow start files too', async (t) => {
  const home = server.homeOf('lee');
  const [startFile, order, profile] = ['.bashrc', 'order', '.bash_profile'].map((name) =>
    join(home, name),
  ) as [string, string, string];
  t.after(() => [startFile, order, profile].map((file) => rmSync(file)));
  writeFileSync(startFile, 'case $- in *i*) echo shell ;; *) sleep 1.5; echo question ;; esac >> ~/order');
  writeFileSync(profile, '. ~/.bashrc');
  const tab = await openSshTab(t, backend, server, { username: 'lee' });
  await tab.until(/korvash_precmd;ec=0;/);
  assert.match(readFileSync(order, 'utf8'), /^shell\n/);
});

test('slow start files are neither cut off nor shown', async (t) => {
  const quick = new SSHBackend({ timing: { firstInjectionMs: 200, interruptSettleMs: 20 } });
  const tab = await openWithProfile(t, 'echo working; sleep 0.5; echo "greeting"; LATE=yes', quick);
  await tab.until(/korvash_precmd/);
  assert.match(await tab.run('echo "late: $LATE"'), /late: yes/);
  assert.doesNotMatch(tab.output(), /working|greeting/);
});

for (const prompt of ['alice@db:', '[12:00] ~/enter-data : ', '~ [?] ❯ ']) {
  test(`after a greeting that resembles a question, the prompt "${prompt}" is known`, async (t) => {
    const quick = new SSHBackend({ timing: { firstInjectionMs: 300, interruptSettleMs: 20 } });
    const profile = `bind 'set enable-bracketed-paste off'; echo 'Type help for more.'; sleep 0.6; PS1='${prompt}'`;
    const tab = await openWithProfile(t, profile, quick);
    await tab.until(/korvash_precmd;ec=0;/);
    await tab.run('(exit 3)', 3);
  });
}

test('start files that take longer than the shell may take to answer are waited for, and the tab says so', async (t) => {
  const quick = new SSHBackend({
    timing: { firstInjectionMs: 100, interruptSettleMs: 20, shellInitRetryMs: 200 },
  });
  const tab = await openWithProfile(t, 'sleep 1.5; LATE=yes', quick);
  await tab.until(/Waiting for the start files.*korvash_precmd/s);
  assert.match(await tab.run('echo "late: $LATE"'), /late: yes/);
  assert.doesNotMatch(tab.output(), /retrying|interrupted/);
});

test('start files that never end are interrupted, and a line that stays tells what is missing', async (t) => {
  const quick = new SSHBackend({ timing: { interruptSettleMs: 20, startFilesMs: 600 } });
  const tab = await openWithProfile(t, 'sleep 600', quick);
  await tab.until(/\x1b\[2J\x1b\[H.*start files were interrupted.*korvash_precmd/s);
  await tab.run('(exit 3)', 3);
});

test('a question that nobody answers, as in a scheduled task, does not keep the shell from coming up', async (t) => {
  const quick = new SSHBackend({
    timing: { firstInjectionMs: 200, interruptSettleMs: 20, unansweredMs: 500 },
  });
  const tab = await openWithProfile(t, `read -p 'Press ENTER to accept: '`, quick);
  await tab.until(/accept: .*korvash_precmd/s);
  await tab.run('(exit 3)', 3);
});

test('hooks that an interrupt has cut short are completed by the next attempt', async (t) => {
  const quick = new SSHBackend({ timing: { firstInjectionMs: 200, interruptSettleMs: 20 } });
  const interrupt = `trap 'case $BASH_COMMAND in __korvash_turn=*)trap - DEBUG;kill -INT $$;;esac' DEBUG`;
  const tab = await openWithProfile(t, interrupt, quick);
  await tab.until(/korvash_precmd;ec=0;/);
  await tab.run('(exit 3)', 3);
  assert.doesNotMatch(await tab.run('history'), /base64/);
});

test('over a slow line the prompts of an interrupt are past when the shell counts as ready', async (t) => {
  const relay = await startTcpRelay(server.port, { delayMs: 150 });
  t.after(() => relay.close());
  const quick = new SSHBackend({ timing: { firstInjectionMs: 200, interruptSettleMs: 200 } });
  const tab = await openSshTab(t, quick, { ...server, port: relay.port }, { username: 'lee' });
  await tab.until(/korvash_precmd;ec=0;/);
  assert.doesNotMatch(await tab.run('(exit 3)', 3), /korvash_precmd;ec=[^3]/);
  assert.doesNotMatch(await tab.run('history'), /base64/);
});

test('what the shell of a closed tab still says keeps no start going', () => {
  const config = { type: 'ssh', id: 'closed', title: '', cols: 80, rows: 24 } as const;
  const account = {
    host: server.host,
    port: server.port,
    username: 'alice',
    authMethod: 'password',
  } as const;
  const session = new SshSession({ ...config, ...account }, () => {});
  const start = new ShellStart(session, SSH_TIMING);
  start.begin();
  session.close();
  const timers = () => process.getActiveResourcesInfo().filter((name) => name === 'Timeout').length;
  const before = timers();
  start.receive('Last login: today\r\n');
  assert.equal(timers(), before);
});

test('a shell that turns the user away is heard', async (t) => {
  const tab = await openWithProfile(t, 'sleep 0.2; echo "Closed for maintenance."; exit 9');
  assert.equal(await tab.ended(), 9);
  assert.match(tab.output(), /shell integration.*Closed for maintenance\./s);
  assert.doesNotMatch(tab.output(), /base64/);
});

test('a shell that never takes the hooks is handed over as it is', async (t) => {
  const program = join(temporaryDirectory(t), 'mute');
  writeFileSync(
    program,
    `#!/bin/sh\n[ "$1" = -c ] && exec sh "$@"\ntrap '' INT\nstty -echo\nwhile read -r line; do echo "you said: $line"; done\n`,
  );
  chmodSync(program, 0o755);
  const mute = await startSshServer({ users: { alice: program } });
  t.after(() => mute.close());
  const quick = new SSHBackend({ timing: { shellInitRetryMs: 150, interruptSettleMs: 20, startFilesMs: 0 } });
  const tab = await openSshTab(t, quick, mute);
  await tab.until(/retrying \(1\/3\).*retrying \(2\/3\).*Entering fallback mode/s);
  assert.equal(quick.getInitializationState(tab.id), 'ready');
  assert.equal(quick.hasShellIntegration(tab.id), false);
  quick.write(tab.id, 'hello\r');
  await tab.until(/you said: hello/);
  assert.deepEqual(tab.exits, []);
});

test('a server whose SFTP never answers keeps nobody from the shell', async (t) => {
  const silent = await startSshServer({ sftp: '/bin/sleep 60' });
  t.after(() => silent.close());
  const patient = new SSHBackend({ timing: { sftpStartMs: 600_000 } });
  await (await openSshTab(t, patient, silent)).until(/korvash_precmd/);
  const brief = new SSHBackend({ timing: { sftpStartMs: 200 } });
  const tab = await openSshTab(t, brief, silent);
  await tab.until(/korvash_precmd/);
  await assert.rejects(brief.listDirectory(tab.id, '/'), /SFTP unavailable.*The server did not answer/);
});

test('the window size reaches the shell before and after its start', async (t) => {
  const tab = await openSshTab(t, backend, server);
  backend.resize(tab.id, 100.7, 30.2);
  backend.resize(tab.id, 0, Number.NaN);
  await tab.until(/korvash_precmd/);
  assert.match(await tab.run('stty size'), /\x0730 100\r\n/);
  backend.resize(tab.id, 90, 20);
  assert.match(await tab.run('stty size'), /\x0720 90\r\n/);
});

test('a flood waits at its source while nobody reads', async (t) => {
  const tab = await openSshTab(t, backend, server);
  await tab.until(/korvash_precmd/);
  backend.setOutputPaused(tab.id, true);
  // More than all buffers on the way can take.
  backend.write(tab.id, 'seq 1 9000000; touch done\r');
  const state = await backend.execOnSession(tab.id, 'sleep 0.5; ls done || echo waiting');
  assert.equal(state?.stdout, 'waiting\n');
  backend.setOutputPaused(tab.id, false);
  await tab.until(/\n500000\r\n/);
});
