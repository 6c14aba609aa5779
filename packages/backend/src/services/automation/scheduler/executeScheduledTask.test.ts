import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { startWsmanServer } from '@tovrel/testing/wsman/wsmanServer.ts';
import { executeScheduledTask } from './executeScheduledTask.ts';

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
  const none = () => [];
  const outcomes = await executeScheduledTask(
    {
      terminalService,
      automationManager: {
        listScripts: none,
        listTemplates: none,
        listPlaybooks: none,
        getPlaybook: () => undefined,
        markPlaybookRun() {},
      },
      getSettings: () => ({
        connections: { winrm: [{ id: 'w', name: 'win', host, port, username, password }] },
      }),
    },
    { id: 't', name: 't', cron: '0 2 * * *', enabled: true, targets: ['win'], command: 'backup' },
  );
  assert.deepEqual(outcomes, [{ target: 'win', ok: true, exitCode: 0, output: 'saved\r\n' }]);
});
