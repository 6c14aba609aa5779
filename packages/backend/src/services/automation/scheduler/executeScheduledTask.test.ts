import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { startWsmanServer } from '@tovrel/testing/wsman/wsmanServer.ts';
import { executeScheduledTask } from './executeScheduledTask.ts';

const TASK = { id: 't', name: 't', cron: '0 2 * * *', enabled: true };

const none = () => [];
const emptyCatalogue = {
  listScripts: none,
  listTemplates: none,
  listPlaybooks: none,
  getPlaybook: () => undefined,
  markPlaybookRun() {},
};

test('a backup has all the time that it needs on a Windows host too', async (t) => {
  let ahead = 0;
  const now = performance.now.bind(performance);
  t.mock.method(performance, 'now', () => now() + ahead);
  const server = await startWsmanServer(t, {
    clockSpeed: 10_000,
    programs: {
      backup: async ({ stdout }) => {
        ahead = 600_000;
        // The waiter asks for news again and again meanwhile.
        const before = server.requests.length;
        await server.until(() => server.requests.length > before + 3);
        stdout('saved\r\n');
        return 0;
      },
    },
  });
  const { host, port, user: username, password } = server;
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  const connections = { winrm: [{ id: 'w', name: 'win', host, port, username, password }] };
  const deps = { terminalService, automationManager: emptyCatalogue, getSettings: () => ({ connections }) };
  const outcomes = await executeScheduledTask(deps, { ...TASK, targets: ['win'], command: 'backup' });
  assert.deepEqual(outcomes, [{ target: 'win', ok: true, exitCode: 0, output: 'saved\r\n' }]);
});

test('a command that hangs on one machine does not keep the task from the next', async (t) => {
  const sshd = await startSshServer();
  t.after(() => sshd.close());
  const { host, port, keyPath: privateKeyPath } = sshd;
  const login = { host, port, username: 'alice', authMethod: 'privateKey', privateKeyPath } as const;
  const connections = { ssh: ['first', 'second'].map((name) => ({ id: name, name, ...login })) };
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  const deps = { terminalService, automationManager: emptyCatalogue, getSettings: () => ({ connections }) };
  const command = 'if mkdir begun; then until [ -e go ]; do sleep 0.05; done; else touch go; fi';
  const outcomes = await executeScheduledTask(
    { ...deps, longestTurnMs: 100 },
    { ...TASK, targets: ['first', 'second'], command },
  );
  assert.deepEqual(
    outcomes.map(({ target, ok }) => [target, ok]),
    [
      ['first', true],
      ['second', true],
    ],
  );
});
