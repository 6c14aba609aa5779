/*
 * Runs scheduled tasks from end to end against test servers, one that speaks WS-Management and one
 * SSH. Both tests call executeScheduledTask directly and compare the outcome of each target. The
 * first makes a command seem to last ten minutes; the second keeps one of two machines busy while
 * a further run starts, with a BusyMachines shared by both runs.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { startWsmanServer } from '@tovrel/testing/wsman/wsmanServer.ts';
import { BusyMachines } from './BusyMachines.ts';
import { executeScheduledTask, leavesMachinesFree } from './executeScheduledTask.ts';

const TASK = { id: 't', name: 't', cron: '0 2 * * *', enabled: true };

const none = () => [];
/**
 * The tasks here bring their own command, so nothing has to be found in the catalogue.
 */
const emptyCatalogue = {
  listScripts: none,
  listTemplates: none,
  listPlaybooks: none,
  getPlaybook: () => undefined,
  markPlaybookRun() {},
};

test('a backup has all the time that it needs on a Windows host too', async (t) => {
  let ahead = 0;
  // Taken before the mock is in place, which would otherwise call itself without end.
  const now = performance.now.bind(performance);
  t.mock.method(performance, 'now', () => now() + ahead);
  const server = await startWsmanServer(t, {
    clockSpeed: 10_000,
    programs: {
      backup: async ({ stdout }) => {
        // Ten minutes pass at one stroke for whatever reads performance.now.
        ahead = 600_000;
        // The waiter asks for news again and again meanwhile.
        const before = server.requests.length;
        // Four more requests have to arrive before the program ends, so the waiting side goes on
        // asking after the jump. Giving up on the long command would show in the outcome below.
        await server.until(() => server.requests.length > before + 3);
        stdout('saved\r\n');
        return 0;
      },
    },
  });
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  const connections = { winrm: [{ id: 'w', name: 'win', ...server.address }] };
  const deps = { terminalService, automationManager: emptyCatalogue, getSettings: () => ({ connections }) };
  const outcomes = await executeScheduledTask(deps, { ...TASK, targets: ['win'], command: 'backup' });
  assert.deepEqual(outcomes, [{ target: 'win', ok: true, exitCode: 0, output: 'saved\r\n' }]);
});

test('a command that hangs on one machine keeps neither this run nor the next from the others', async (t) => {
  const sshd = await startSshServer({ users: { alice: '/bin/bash', bob: '/bin/bash' } });
  t.after(() => sshd.close());
  const { host, port, keyPath: privateKeyPath } = sshd;
  const login = { host, port, authMethod: 'privateKey', privateKeyPath } as const;
  const connections = {
    ssh: ['alice', 'bob'].map((username) => ({ ...login, id: username, name: username, username })),
  };
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  const deps = {
    ...{ terminalService, automationManager: emptyCatalogue, getSettings: () => ({ connections }) },
    ...{ longestTurnMs: 100, busyMachines: new BusyMachines() },
  };
  // The signal that ends the wait on alice. On bob the first run creates the directory `once`; in
  // the second run mkdir fails because it exists, and so the file is touched. Alice's first
  // command thus ends through the second run on bob.
  const go = join(sshd.homeOf('alice'), 'go');
  const task = {
    ...TASK,
    targets: ['alice', 'bob'],
    command: `case $HOME in *alice) until [ -e ${go} ]; do sleep 0.05; done;; *) mkdir once || touch ${go};; esac`,
  };
  const first = executeScheduledTask(deps, task);
  // False while neither machine is done, and true as soon as bob has finished and alice has not.
  assert.equal(leavesMachinesFree(deps, task), false);
  await waitFor('the end on one machine', () => leavesMachinesFree(deps, task));
  const error = 'an earlier run is still under way there';
  const [left, worked] = await executeScheduledTask(deps, task);
  // A machine that was left out still has its outcome, in the order of the targets, with a reason
  // and no exit code.
  assert.deepEqual(left, { target: 'alice', ok: false, error });
  assert.partialDeepStrictEqual(worked, { target: 'bob', ok: true });
  // The first run ends well on both machines, although alice was held until the second run had
  // worked on bob.
  assert.deepEqual(
    (await first).map(({ target, ok }) => [target, ok]),
    [
      ['alice', true],
      ['bob', true],
    ],
  );
  // False again with nothing under way: it takes a mix of busy and free machines to make it true.
  assert.equal(leavesMachinesFree(deps, task), false);
});
