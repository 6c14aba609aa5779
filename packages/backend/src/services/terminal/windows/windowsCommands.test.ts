import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { localFiles } from '../local/localFiles.ts';
import type { CommandTrackingToken, CommandTrackingUpdate } from '../TerminalBackend.ts';
import type { TerminalService } from '../TerminalService.ts';
import { WindowsPowerShellTrackingChannel } from './windowsPowerShellTrackingChannel.ts';
import { localTrackingFiles } from './windowsPowerShellTrackingLocal.ts';

const directory = mkdtempSync(join(tmpdir(), 'tovrel-powershell-'));
after(() => rmSync(directory, { recursive: true }));

const base64 = (text: string) => Buffer.from(text).toString('base64');

/** Behaves like PowerShell with the prompt function that reports through files. */
class OldPowerShell extends ScriptedBackend {
  readonly commandRequestPath = join(directory, 'request');
  readonly commandOutputPath = join(directory, 'output');
  readonly promptMarkerPath = join(directory, 'marker');
  readonly ran: string[] = [];
  override remoteOs = 'windows' as const;
  override cwd = 'C:\\srv';
  #prompts = 0;
  readonly #channel = new WindowsPowerShellTrackingChannel(localTrackingFiles(this), () => {});

  constructor() {
    super();
    Object.assign(this, localFiles);
    writeFileSync(this.commandRequestPath, '');
  }

  prepareCommandTracking(): Promise<CommandTrackingToken> {
    return this.#channel.prepare();
  }

  pollCommandTracking(
    _ptyId: string,
    token: CommandTrackingToken,
  ): Promise<CommandTrackingUpdate | undefined> {
    return this.#channel.poll(token);
  }

  override write(ptyId: string, data: string): void {
    super.write(ptyId, data);
    const request = readFileSync(this.commandRequestPath, 'utf8');
    if (request) {
      writeFileSync(this.commandRequestPath, '');
      this.ran.push(Buffer.from(request, 'base64').toString());
      writeFileSync(this.commandOutputPath, 'Größe\r\n\r\n12\r\n');
    }
    this.session.print('\r\n');
    this.prompt();
  }

  prompt(): void {
    const state = `seq=${++this.#prompts};ec=4;cwd_b64=${base64(this.cwd)};home_b64=${base64('C:\\')}`;
    writeFileSync(this.promptMarkerPath, `__KORVASH_PROMPT__::${state}\r\n`);
    this.session.print(`PS ${this.cwd}> `);
  }
}

async function openTab(shell: OldPowerShell): Promise<{ service: TerminalService; shown: string[] }> {
  const service = createTerminalService({ backends: { ssh: shell } });
  const shown: string[] = [];
  service.setRawEventPublisher((channel, event) => {
    if (channel === 'terminal:data') shown.push((event as { data: string }).data);
  });
  await service.createTerminal({
    type: 'ssh',
    id: 'tab',
    title: 'tab',
    cols: 80,
    rows: 24,
    host: 'old',
    port: 22,
    username: 'u',
    authMethod: 'password',
  });
  shell.prompt();
  return { service, shown };
}

test('a command that PowerShell takes from a file runs once and reads as if it had been typed', async () => {
  const shell = new OldPowerShell();
  const { service, shown } = await openTab(shell);
  const { exitCode, stdoutDelta } = await service.runCommandAndWait('tab', 'Get-Größe |\nSelect x');
  assert.deepEqual([exitCode, stdoutDelta], [4, 'Größe\n\n12']);
  assert.deepEqual([shell.ran, shell.written], [['Get-Größe |\nSelect x'], ['\r']]);
  assert.equal(
    shown.join(''),
    'PS C:\\srv> \x1b[2K\rPS C:\\srv> Get-Größe |\r\nSelect x\r\nGröße\r\n\r\n12\r\nPS C:\\srv> ',
  );
  service.kill('tab');
});

test('a request that has failed halfway runs neither now nor later', async () => {
  const shell = new OldPowerShell();
  const writeFile: typeof localFiles.writeFile = async (ptyId, path, text) => {
    await localFiles.writeFile(ptyId, path, text);
    if (text) throw new Error('The connection to the disk is lost.');
  };
  const { service } = await openTab(Object.assign(shell, { writeFile }));
  await assert.rejects(service.runCommandAndWait('tab', 'dir'), /a file, which cannot be written now/);
  service.write('tab', '\r');
  assert.deepEqual([shell.ran, shell.written], [[], ['\r']]);
  service.kill('tab');
});

test('the Enter that asks for a prompt runs no line that somebody has begun', async () => {
  const shell = new OldPowerShell();
  const { service } = await openTab(shell);
  service.write('tab', 'del *');
  shell.session.print('del *');
  await assert.rejects(service.runCommandAndWait('tab', 'dir'), /somebody has begun: "del \*"/);
  assert.deepEqual([shell.ran, shell.written], [[], ['del *']]);
  service.kill('tab');
});
