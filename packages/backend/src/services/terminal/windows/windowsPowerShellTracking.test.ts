import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { parseWindowsBuildNumber } from '@tovrel/shared/terminals/windowsBuildNumber.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import {
  parseWindowsPromptMarkerFile,
  shouldUseWindowsPowerShellSidecar,
} from './windowsPowerShellTracking.ts';
import { type TrackingFiles, WindowsPowerShellTrackingChannel } from './windowsPowerShellTrackingChannel.ts';
import { localTrackingFiles, resolveWindowsShellTracking } from './windowsPowerShellTrackingLocal.ts';
import {
  buildWindowsPowerShellEncodedCommand,
  buildWindowsPowerShellStartScript,
} from './windowsPowerShellTrackingScript.ts';

const directory = mkdtempSync(join(tmpdir(), 'tovrel-tracking-'));
after(() => rmSync(directory, { recursive: true }));

const base64 = (text: string) => Buffer.from(text).toString('base64');
const prompt = (sequence: number, exitCode = 0, cwd = '/srv') =>
  `\ufeff__KORVASH_PROMPT__::seq=${sequence};ec=${exitCode};cwd_b64=${base64(cwd)};home_b64=${base64('/home')}\r\n`;

test('only PowerShell on an old Windows reports through files', () => {
  const choices = [
    ['10.0.14393', 'powershell.exe', true],
    ['10.0.14393.2', 'C:\\pwsh.exe', true],
    ['10.0.17763', 'powershell.exe', false],
    ['10.0.0', 'powershell.exe', false],
    ['10.0', 'powershell.exe', false],
    ['10.0.14393', 'bash', false],
  ] as const;
  for (const [release, shell, expected] of choices) {
    const buildNumber = parseWindowsBuildNumber(release);
    const uses = shouldUseWindowsPowerShellSidecar({ buildNumber, shell, trackingChannelAvailable: true });
    assert.equal(uses, expected, `${release} ${shell}`);
  }
  process.env.TMPDIR = directory;
  const mode = (platform: NodeJS.Platform) =>
    resolveWindowsShellTracking('cmd.exe', '6.1.147', platform).commandTrackingMode;
  assert.deepEqual([mode('win32'), mode('linux')], ['windows-powershell-sidecar', 'shell-integration']);
});

test('reads the last whole line of a marker file', () => {
  assert.deepEqual(
    parseWindowsPromptMarkerFile(`${prompt(6)}${prompt(7, -1)}__KORVASH_PROMPT__::seq=8;ec=0;cwd`),
    {
      sequence: 7,
      exitCode: -1,
      cwd: '/srv',
      homeDir: '/home',
    },
  );
  assert.equal(parseWindowsPromptMarkerFile('__KORVASH_PROMPT__::seq=1;ec=0;cwd_b64=;home_b64=YQ=='), null);
});

test('a command ends with the first prompt after it', async () => {
  const promptMarkerPath = join(directory, 'deep', 'marker.log');
  const commandOutputPath = join(directory, 'output.txt');
  const directories: (string | undefined)[] = [];
  const channel = new WindowsPowerShellTrackingChannel(
    localTrackingFiles({ promptMarkerPath, commandOutputPath }),
    ({ cwd }) => directories.push(cwd),
  );

  const first = await channel.prepare();
  assert.deepEqual([first.baselineSequence, first.awaitingInitialFreshMarker], [0, false]);
  assert.equal(await channel.poll(first), undefined);
  writeFileSync(promptMarkerPath, prompt(1, 3));
  writeFileSync(commandOutputPath, '\ufeffdone');
  const { exitCode, output } = (await channel.poll(first)) ?? {};
  assert.deepEqual([exitCode, output], [3, 'done']);

  const second = await channel.prepare();
  assert.equal(await channel.poll(second), undefined);
  writeFileSync(promptMarkerPath, prompt(2, 0, 'HKLM:\\'));
  rmSync(commandOutputPath);
  assert.equal((await channel.poll(second))?.output, undefined);
  assert.deepEqual([directories[0], directories.at(-1)], ['/srv', undefined]);
});

test('a marker that could not be cleared counts only when it is newer than the command', async () => {
  const promptMarkerPath = join(directory, 'stale.log');
  const files: TrackingFiles = {
    ...localTrackingFiles({ promptMarkerPath }),
    resetMarker: async () => false,
  };
  const channel = new WindowsPowerShellTrackingChannel(files, () => {});
  const token = await channel.prepare();
  token.dispatchedAtMs = Date.parse('2026-01-01T12:00:00Z');

  writeFileSync(promptMarkerPath, prompt(5));
  utimesSync(promptMarkerPath, new Date('2026-01-01T11:00:00Z'), new Date('2026-01-01T11:00:00Z'));
  assert.equal(await channel.poll(token), undefined);
  writeFileSync(promptMarkerPath, prompt(6));
  assert.equal((await channel.poll(token))?.sequence, 6);
});

const FOLDER = "C:\\Users\\Administrator of O\u2019Neill's\\AppData\\Local\\Temp\\Korvash\\prompt-markers\\";
const FILE = `${FOLDER}korvash-request-ssh-123e4567-e89b-12d3-a456-426614174000.b64`;
const START_SCRIPTS = [
  { commandTrackingMode: 'shell-integration' },
  {
    commandTrackingMode: 'windows-powershell-sidecar',
    promptMarkerPath: FILE,
    commandRequestPath: FILE,
    commandOutputPath: FILE,
  },
] as const;

test('the start scripts fit the command line of cmd.exe and quote their paths', () => {
  // As an SSH server on Windows runs it.
  const line =
    '"C:\\Windows\\System32\\cmd.exe" /c "powershell.exe -NoLogo -NoProfile -NoExit -EncodedCommand "';
  const room = 8191 - line.length;
  for (const options of START_SCRIPTS) assert.ok(buildWindowsPowerShellEncodedCommand(options).length < room);
  const script = buildWindowsPowerShellStartScript(START_SCRIPTS[1]);
  assert.ok(script.includes("'C:\\Users\\Administrator of O\u2019\u2019Neill''s\\AppData"));
});

test('the start scripts use no words that Windows PowerShell 5.1 lacks', { skip: lacks('pwsh') }, () => {
  const listTokens = `$tokens = $errors = $null
    $null = [Management.Automation.Language.Parser]::ParseInput([Console]::In.ReadToEnd(), [ref]$tokens, [ref]$errors)
    "$errors", $tokens.Kind`;
  for (const options of START_SCRIPTS) {
    const input = buildWindowsPowerShellStartScript(options);
    const answer = spawnSync('pwsh', ['-NoProfile', '-Command', listTokens], { input, encoding: 'utf8' });
    const [errors, ...kinds] = answer.stdout.split('\n');
    assert.deepEqual([errors, kinds.filter((kind) => /^Question|^AndAnd$|^OrOr$/.test(kind))], ['', []]);
    assert.ok(kinds.includes('Function'));
  }
});
