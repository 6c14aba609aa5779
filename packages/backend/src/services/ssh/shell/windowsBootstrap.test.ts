/*
 * Runs Windows tabs against a local SSH server whose login program imitates cmd.exe and
 * PowerShell. The build number that this program reports picks the path: 14393 leads to marker
 * files on disk, 17763 to escape sequences in the output. Two more tests go through the whole
 * terminal service, for hosts where PowerShell is blocked or has only its constrained language;
 * there a command must be rejected with the reason.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { findProgram, lacks } from '@tovrel/testing/lacks.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openSshTab } from '@tovrel/testing/network/sshTab.ts';
import { until } from '@tovrel/testing/openShellTab.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SSHBackend } from '../SSHBackend.ts';

/**
 * A login shell that answers as cmd.exe and PowerShell do to what a tab asks of them. The PowerShell that it starts reports
 * every line that is typed as a finished command.
 */
function windowsShell(build: number, temporary: string): string {
  // With -c the program answers one question and exits, unless the decoded script holds the ready
  // marker: that is the start of the tab's PowerShell, which falls through to the interactive
  // part. Each chunk of input then counts as one finished command. The first prompt has sequence 1
  // and ec=0, the next one sequence 2, ec=1 and the output "ran 2". The output file is written
  // before the marker, so whoever sees a new marker finds the output that belongs to it.
  return `#!${process.execPath}
const { mkdirSync, readFileSync, statSync, utimesSync, writeFileSync } = require('node:fs');
const { dirname } = require('node:path');
const [flag, command = ''] = process.argv.slice(2);
const decode = (line) => {
  const encoded = / -EncodedCommand (\\S+)/.exec(line);
  return encoded ? Buffer.from(encoded[1], 'base64').toString('utf16le') : '';
};
// The machine's clock is an hour slow.
const now = () => Date.now() - 3_600_000;
const quoted = (script, name) => script.split(name)[1].split("'")[1].replaceAll('\\\\', '/');

const script = decode(command);
if (flag === '-c' && !script.includes('__KORVASH_READY__')) {
  if (command === 'cmd.exe /c ver') console.log('Microsoft Windows [Version 10.0.${build}]');
  else if (script.includes('TempPath'))
    console.log(JSON.stringify({ Version: '10.0.${build}', CSName: 'BOX', Arch: 'x64', TempPath: ${JSON.stringify(temporary)} }));
  else if (script.includes('Get-Content')) {
    const path = quoted(script, '$path = ');
    const line = readFileSync(path, 'utf8').trim();
    if (line) console.log(JSON.stringify({ line, ageMs: now() - statSync(path).mtimeMs }));
  }
  else if (script.includes('ReadAllText')) process.stdout.write(readFileSync(quoted(script, '$path = ')));
  process.exit();
}

const base64 = (text) => Buffer.from(text).toString('base64');
const files = script.includes('__korvash_marker_path')
  ? { marker: quoted(script, '__korvash_marker_path='), output: quoted(script, '__korvash_output_path=') }
  : {};
let sequence = 0;
const prompt = () => {
  sequence++;
  const fields = 'ec=' + (sequence - 1) + ';cwd_b64=' + base64('C:\\\\work') + ';home_b64=' + base64('C:\\\\Users\\\\me');
  if (files.marker) {
    mkdirSync(dirname(files.marker), { recursive: true });
    writeFileSync(files.output, '\\ufeffran ' + sequence);
    writeFileSync(files.marker, '__KORVASH_PROMPT__::seq=' + sequence + ';' + fields + '\\r\\n');
    utimesSync(files.marker, now() / 1000, now() / 1000);
  } else process.stdout.write('\\x1b]1337;korvash_precmd;' + fields + '\\x07');
  process.stdout.write('PS C:\\\\work> ');
};
process.stdin.setRawMode(true).on('data', prompt);
console.log('__KORVASH_READY__');
if (script) prompt();
`;
}

async function openWindowsTab(t: TestContext, build: number) {
  const temporary = temporaryDirectory(t);
  const program = join(temporary, 'shell');
  // The path ends in backslashes, as a Windows directory may. `quoted` turns them into slashes, so
  // the files that the scripts name land below this temporary directory.
  writeFileSync(program, windowsShell(build, `${temporary}\\\\`));
  chmodSync(program, 0o755);
  const server = await startSshServer({ users: { alice: program } });
  t.after(() => server.close());
  const backend = new SSHBackend({ timing: { firstInjectionMs: 0, interruptSettleMs: 0 } });
  const tab = await openSshTab(t, backend, server);
  // Waiting for the first prompt means that bootstrapWindowsSession has already chosen between
  // files and output when a test goes on.
  await tab.until(/PS C:\\work> /);
  assert.equal(backend.getRemoteOs(tab.id), 'windows');
  assert.equal((await backend.getSystemInfo(tab.id))?.hostname, 'BOX');
  return { backend, id: tab.id, directory: join(temporary, 'Korvash') };
}

test('an old Windows reports its commands through files, which vanish with the tab', async (t) => {
  const { backend, id, directory } = await openWindowsTab(t, 14393);
  assert.equal(backend.hasShellIntegration(id), false);
  await backend.refreshSessionState(id);
  assert.equal(backend.getCwd(id), 'C:\\work');
  // The first prompt has written the marker and the output file.
  assert.equal(readdirSync(join(directory, 'prompt-markers')).length, 2);

  const token = await backend.prepareCommandTracking(id);
  assert.equal(token?.commandRequestPath, join(directory, `prompt-markers/korvash-request-${id}.b64`));
  // The marker still has the sequence of the first prompt, so there is no finished command to
  // report.
  assert.equal(await backend.pollCommandTracking(id, token), undefined);
  // As when the marker could not be read before the command.
  token.awaitingInitialFreshMarker = true;
  // The file times of the simulated machine lie an hour behind this clock. Compared directly, the
  // new marker would look older than the command; the age that the remote side measures by its own
  // clock does not depend on the difference.
  token.dispatchedAtMs = Date.now();
  // One key is one chunk of input, and so exactly one more prompt.
  backend.write(id, '\r');
  let update = await backend.pollCommandTracking(id, token);
  while (!update) {
    await pause(20);
    update = await backend.pollCommandTracking(id, token);
  }
  // Exit code 1 and "ran 2" belong to the second prompt. The file begins with a byte order mark,
  // which must not show up in the output.
  assert.deepEqual([update.exitCode, update.output, update.homeDir], [1, 'ran 2', 'C:\\Users\\me']);

  backend.kill(id);
  // The files are removed over the connection as the session's last work, so the directory may
  // outlive the call to kill for a moment.
  while (existsSync(directory)) await pause(20);
});

/**
 * Goes through the terminal service and not the backend alone, because the tests that use it look
 * at how runCommandAndWait refuses. It does not wait for a prompt; the caller has to.
 */
async function openTab(t: TestContext, program: string) {
  chmodSync(program, 0o755);
  const server = await startSshServer({ users: { alice: program } });
  t.after(() => server.close());
  const service = createTerminalService();
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('a'));
  const { host, port, password } = server;
  await service.createTerminal({
    ...{ type: 'ssh', id: 'a', title: 'a', cols: 80, rows: 24 },
    ...{ host, port, username: 'alice', authMethod: 'password', password },
  });
  return service;
}

test('where nobody may start PowerShell, the tab has the shell of the login', async (t) => {
  const program = join(temporaryDirectory(t), 'shell');
  // The first pattern has to stand before -c*, which would catch the version question too. Every
  // other command leaves stdout empty, upon which bootstrapWindowsSession answers nothing and
  // servePowerShell keeps the login channel. There `read line` holds the shell open behind its
  // prompt.
  const answers = `-c\\ cmd*) echo Microsoft Windows;; -c*) echo blocked >&2; exit 1;; *) printf 'C:\\Users\\me>'; read line`;
  writeFileSync(program, `#!/bin/sh\ncase "$*" in ${answers};; esac\n`);
  const service = await openTab(t, program);
  await until(() => service.getRecentOutput('a').includes('C:\\Users\\me>'));
  await assert.rejects(service.runCommandAndWait('a', 'dir'), /PowerShell could not be started/);
});

test('where only signed scripts have the whole language, the tab has its own prompt and the agent the reason', {
  skip: lacks('windows-cmd'),
}, async (t) => {
  const program = join(temporaryDirectory(t), 'shell');
  // An encoded command is base64 over UTF-16LE, so this line can be put in front of a script as
  // bytes, and the rest of the script then runs in constrained language.
  const lock = "$ExecutionContext.SessionState.LanguageMode = 'ConstrainedLanguage'\n";
  writeFileSync(
    program,
    `#!${process.execPath}
const { spawnSync } = require('node:child_process');
const lock = Buffer.from(${JSON.stringify(lock)}, 'utf16le');
const args = process.argv.slice(2).map((arg) => arg.replace(/(?<= -EncodedCommand )\\S+/, (script) =>
  Buffer.concat([lock, Buffer.from(script, 'base64')]).toString('base64')));
process.exit(spawnSync('${findProgram('windows-cmd')}', args, { stdio: 'inherit' }).status);
`,
  );
  const service = await openTab(t, program);
  await until(() => /^PS .*> *$/m.test(service.getRecentOutput('a')));
  // Without the m flag the pattern covers the whole output: nothing but the prompt may be there,
  // neither a marker nor a message.
  assert.match(service.getRecentOutput('a'), /^\s*PS \S+>\s*$/);
  await assert.rejects(service.runCommandAndWait('a', '"one"'), /only signed scripts/);
});

test('a current Windows reports them in its output', async (t) => {
  const { backend, id, directory } = await openWindowsTab(t, 17763);
  assert.equal(backend.hasShellIntegration(id), true);
  assert.equal(backend.getCwd(id), 'C:\\work');
  assert.equal(await backend.prepareCommandTracking(id), undefined);
  // Without tracking files nothing is prepared on the host, so the directory must never have come
  // into being.
  assert.ok(!existsSync(directory));

  // A name that Windows cannot have would lead out of the directory.
  for (const name of ['inside', '..\\outside']) writeFileSync(join(dirname(directory), name), '');
  // Here the backslash is an ordinary character, so the second name is a real entry of this
  // directory and has to be left out. `shell` is the login program itself.
  const listed = await backend.listDirectory(id, dirname(directory).replaceAll('/', '\\'));
  assert.deepEqual(
    listed.map(({ path }) => path),
    ['inside', 'shell'].map((name) => join(dirname(directory), name)),
  );
});
