import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { type TestContext, test } from 'node:test';
import type { SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { SSHBackend } from '../../ssh/SSHBackend.ts';
import { AutoReconnect } from '../../terminal/tabs/AutoReconnect.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import { resolveSavedConnection, toTerminalConfig } from './connections/savedConnections.ts';
import {
  closeTerminalTab,
  openTerminalTab,
  reconnectTerminalTab,
  waitForReconnectTerminalState,
} from './tabTools.ts';

const SAVED: SavedSshConnection = {
  id: 'one',
  name: 'Web-01',
  host: '127.0.0.1',
  port: 1,
  username: 'alice',
  authMethod: 'password',
};

function open(t: TestContext, connections: Partial<ToolExecutionContext> = {}) {
  const terminalService = createTerminalService({ backends: { ssh: new SSHBackend() } });
  terminalService.setRawEventPublisher(() => {});
  t.after(() => {
    for (const { id } of terminalService.getDisplayTerminals()) terminalService.kill(id);
  });
  return { terminalService, ...createToolContext(terminalService, connections) };
}

test('a saved connection is opened once, comes back after a crash, and can be cleaned up', async (t) => {
  const server = await startSshServer();
  t.after(server.close);
  const { port, password } = server;
  const { terminalService, context, records } = open(t, {
    savedSshConnections: [{ ...SAVED, port, password }],
  });
  const args = { connectionNameOrId: ' web-01 ' };
  assert.match(
    await openTerminalTab(args, context),
    /^Opened a new SSH terminal tab for saved connection "Web-01"\nTerminal: Web-01 \(id=ssh-[-\da-f]{36}, type=ssh\)\n/,
  );
  assert.doesNotMatch(JSON.stringify(records.events), new RegExp(password));
  const [tab] = terminalService.getDisplayTerminals();
  const tabIdOrName = tab!.id;
  assert.match(await openTerminalTab(args, context), /"Web-01" is already open\nTerminal: Web-01 /);
  assert.equal(terminalService.getDisplayTerminals().length, 1);

  const untilConnected = () => waitForReconnectTerminalState(terminalService, tabIdOrName);
  assert.equal((await untilConnected())?.runtimeState, 'ready');
  assert.match(await reconnectTerminalTab({ tabIdOrName }, context), /is already connected\. No reconnect/);
  assert.match(await closeTerminalTab({ tabIdOrName }, context), /^Refusing to close terminal tab "Web-01"/);

  // On a busy machine the tab would come back by itself first.
  t.mock.method(AutoReconnect.prototype, 'schedule', () => undefined);
  const disconnected = new Promise<void>((resolve) => {
    terminalService.setRawEventPublisher((channel) => channel === 'terminal:exit' && resolve());
  });
  await server.crash();
  await disconnected;
  await server.restart();
  assert.match(await reconnectTerminalTab({ tabIdOrName }, context), /^Reconnect succeeded\. /m);

  await terminalService.createTerminal({ type: 'local', id: 'local', title: 'Local', cols: 80, rows: 24 });
  assert.match(await reconnectTerminalTab({ tabIdOrName: 'Local' }, context), /already connected/);
  assert.equal(
    await closeTerminalTab({ tabIdOrName, reason: 'done' }, context),
    `Closed terminal tab "Web-01" (id=${tabIdOrName}, type=ssh). Reason: done 1 tab(s) remain open.`,
  );
  assert.equal(terminalService.getTerminalById(tabIdOrName), undefined);
});

test('a dead tab can be closed beside a working one, but not the working one beside a dead one', async (t) => {
  const { terminalService, context } = open(t, { savedSshConnections: [SAVED] });
  await terminalService.createTerminal({ type: 'local', id: 'local', title: 'Local', cols: 80, rows: 24 });
  await openTerminalTab({ connectionNameOrId: 'one' }, context);
  const [, dead] = terminalService.getDisplayTerminals();
  await waitForReconnectTerminalState(terminalService, dead!.id);
  assert.match(await closeTerminalTab({ tabIdOrName: 'Local' }, context), /^Refusing to close/);
  assert.match(await closeTerminalTab({ tabIdOrName: 'Web-01' }, context), / 1 tab\(s\) remain open\.$/);
});

test('a tab that is closed while it connects has not been opened', async (t) => {
  const silent = createServer().listen(0, '127.0.0.1');
  await once(silent, 'listening');
  t.after(() => silent.close());
  const { port } = silent.address() as AddressInfo;
  const { terminalService, context } = open(t, { savedSshConnections: [{ ...SAVED, port }] });
  const opening = openTerminalTab({ connectionNameOrId: 'one' }, context);
  await once(silent, 'connection');
  terminalService.kill(terminalService.getDisplayTerminals()[0]!.id);
  assert.match(await opening, /^The tab for "Web-01" was closed/);
});

test('a stopped run waits for no reconnect', async (t) => {
  const run = new AbortController();
  const { terminalService } = open(t);
  const { id } = await terminalService.createTerminal({
    ...{ type: 'ssh', id: 'ssh', title: 'ssh', cols: 80, rows: 24 },
    ...{ host: '127.0.0.1', port: 1, username: 'u', authMethod: 'password' },
  });
  const waiting = waitForReconnectTerminalState(terminalService, id, run.signal);
  run.abort();
  await assert.rejects(waiting, { message: 'AbortError' });
});

test('the kinds are searched in turn, and a connection brings what it refers to', (t) => {
  const proxy = { id: 'p', name: 'p', type: 'http' as const, host: 'proxy', port: 1 };
  const tunnel = { id: 't', name: 't', type: 'Dynamic' as const, port: 2 };
  const { context } = open(t, {
    savedSshConnections: [
      { ...SAVED, id: 's', name: 'Both', proxyId: 'p', tunnelIds: ['gone', 't'] },
      { ...SAVED, id: 'n', name: undefined as never, proxyId: 'gone' },
      { ...SAVED, id: 'j', jumpHost: { ...SAVED, jumpHost: { ...SAVED, proxyId: 'p' } } },
    ],
    savedWinrmConnections: [{ id: 'both', name: 'w', host: 'w', port: 5985, username: 'u', password: 'x' }],
    savedSerialConnections: [{ id: 'c', name: '', path: '/dev/x', baudRate: 9600 }],
    savedProxies: [proxy],
    savedTunnels: [tunnel],
  });
  const configOf = (nameOrId: string) => {
    const { id, ...config } = toTerminalConfig(resolveSavedConnection(context, nameOrId)!, context);
    return config;
  };
  const { id: _id, name: _name, ...endpoint } = SAVED;
  const tab = { cols: 80, rows: 24 };
  assert.deepEqual(configOf('both'), {
    ...{ type: 'ssh', title: 'Both', ...tab, entryId: 's', ...endpoint },
    ...{ proxy, tunnels: [tunnel] },
  });
  assert.deepEqual(configOf('n'), {
    ...{ type: 'ssh', title: 'alice@127.0.0.1', ...tab, entryId: 'n', ...endpoint },
    tunnels: [],
  });
  assert.partialDeepStrictEqual(configOf('j'), { jumpHost: { jumpHost: { proxy } } });
  assert.deepEqual(configOf('c'), {
    type: 'serial',
    title: '/dev/x',
    ...tab,
    path: '/dev/x',
    baudRate: 9600,
  });
  assert.equal(resolveSavedConnection(context, 'C'), undefined);
});

test('an unknown connection is answered with the known ones', async (t) => {
  const { context } = open(t);
  const connectionNameOrId = 'x';
  const advice =
    ' Save the connection first (manage_ssh_connection / manage_winrm_connection / manage_serial_connection), or pass the exact Name/ID shown there.';
  assert.equal(
    await openTerminalTab({ connectionNameOrId }, context),
    `No saved SSH, WinRM, or Serial connection found for "x". No saved SSH/WinRM/Serial connections are configured in Connections.${advice}`,
  );
  const savedSshConnections = [SAVED, { ...SAVED, name: '', id: 'two' }];
  const savedSerialConnections = [{ id: 'c', name: 'console', path: '/dev/x', baudRate: 9600 }];
  assert.equal(
    await openTerminalTab(
      { connectionNameOrId },
      { ...context, savedSshConnections, savedSerialConnections },
    ),
    `No saved SSH, WinRM, or Serial connection found for "x". Available saved connections — SSH: Web-01, two; Serial: console.${advice}`,
  );
});
