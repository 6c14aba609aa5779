import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { SavedSshConnection, SavedWinrmConnection } from '@tovrel/shared/settings/settings.ts';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { classifyTarget, factCommandsFor } from './commands/osFacts.ts';
import { toTerminalConfig } from './connections/savedConnections.ts';
import { probeConnectivity } from './probeConnectivity.ts';

const SSH: SavedSshConnection = {
  id: 'ssh',
  name: 'switch',
  host: 'sw',
  port: 22,
  username: 'root',
  authMethod: 'password',
  algorithmsPreset: 'cisco',
};
const WINRM: SavedWinrmConnection = {
  id: 'winrm',
  name: 'dc',
  host: 'dc',
  port: 5985,
  username: 'admin',
  password: 'p',
};

function open(t: TestContext) {
  const backend = new ScriptedBackend();
  const terminalService = createTerminalService({
    backends: { ssh: backend, winrm: backend, local: backend },
  });
  terminalService.setRawEventPublisher(() => {});
  t.after(() => {
    for (const { id } of terminalService.getDisplayTerminals()) terminalService.kill(id);
  });
  const { context } = createToolContext(terminalService, {
    savedSshConnections: [SSH],
    savedWinrmConnections: [WINRM],
  });
  return { backend, terminalService, context };
}

test('a host is reachable only once its session is really up', async (t) => {
  const { backend, terminalService, context } = open(t);
  backend.remoteOs = 'windows';
  // A tab that only has the name of the connection says nothing about its host.
  await terminalService.createTerminal({ type: 'local', id: 'local', title: 'dc', cols: 80, rows: 24 });
  const probing = probeConnectivity({ connectionNameOrId: 'winrm' }, context);
  let isAnswered = false;
  void probing.then(() => {
    isAnswered = true;
  });
  await new Promise(setImmediate);
  assert.equal(isAnswered, false);
  backend.session.print('WinRM session ready to dc:5985.\r\n');
  assert.match(
    await probing,
    /^Probe of "dc" \(admin@dc:5985\): REACHABLE\nclass=windows, state=ready, tab=opened\nTerminal: dc \(1\) .*<terminal_content>\nWinRM session ready to dc:5985\.\s*<\/terminal_content>$/s,
  );

  terminalService.kill(terminalService.getDisplayTerminals()[1]!.id);
  const failing = probeConnectivity({ connectionNameOrId: 'winrm' }, context);
  await new Promise(setImmediate);
  backend.session.print('WinRM connection failed: refused\r\n');
  backend.session.end(-1);
  assert.match(await failing, /: UNREACHABLE \(session exited\)\n/);
});

/** Makes 30 seconds pass between any two looks at the clock. */
function letTimeRunOut(t: TestContext): void {
  const startedAt = performance.now();
  let looks = 0;
  t.mock.method(performance, 'now', () => startedAt + 30_000 * looks++);
}

test('a host that still connects when the time is up is told apart', async (t) => {
  const { backend, terminalService, context } = open(t);
  backend.state = 'initializing';
  await terminalService.createTerminal(toTerminalConfig({ kind: 'ssh', entry: SSH }, context));
  letTimeRunOut(t);
  assert.match(
    await probeConnectivity({ connectionNameOrId: 'SWITCH', defaultClass: 'network' }, context),
    /^Probe of "switch" \(root@sw:22\): STILL CONNECTING \(no session after 30 seconds\)\nclass=network, state=initializing, tab=reused\n/,
  );
  assert.equal(backend.sessions.length, 1);
});

test('a connection that fails right when the time is up has failed', async (t) => {
  const { backend, context } = open(t);
  letTimeRunOut(t);
  const probing = probeConnectivity({ connectionNameOrId: 'winrm' }, context);
  await new Promise(setImmediate);
  backend.session.print('WinRM connection failed: request timed out\r\n');
  backend.session.end(-1);
  assert.match(await probing, /: UNREACHABLE \(session exited\)\n/);
});

test('facts suit the machine and the shell that takes them', async (t) => {
  const { backend, terminalService, context } = open(t);
  const factsOf = async (connection: Parameters<typeof toTerminalConfig>[0], defaultClass?: 'network') => {
    const tab = await terminalService.createTerminal(toTerminalConfig(connection, context));
    const targetClass = classifyTarget(terminalService, tab.id, defaultClass);
    return [targetClass, factCommandsFor(tab, targetClass, terminalService)[1]];
  };
  const plain = { ...SSH, algorithmsPreset: undefined };
  assert.deepEqual(await factsOf({ kind: 'ssh', entry: plain }, 'network'), ['linux', 'uname -s -r']);
  assert.deepEqual(await factsOf({ kind: 'ssh', entry: SSH }, 'network'), [
    'network',
    'show inventory | include NAME|DESCR|PID',
  ]);
  backend.remoteOs = 'windows';
  const command = '$PSVersionTable.PSVersion.ToString()';
  assert.deepEqual(await factsOf({ kind: 'ssh', entry: plain }), ['windows', command]);
  assert.deepEqual(await factsOf({ kind: 'winrm', entry: WINRM }), [
    'windows',
    `powershell -NoProfile -Command "${command}"`,
  ]);
  assert.deepEqual(await factsOf({ kind: 'winrm', entry: { ...WINRM, transport: 'psrp' } }), [
    'windows',
    command,
  ]);
});
