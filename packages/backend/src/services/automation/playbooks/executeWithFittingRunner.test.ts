import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import type { SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { step } from '@tovrel/testing/playbookSteps.ts';
import { executeWithFittingRunner } from './executeWithFittingRunner.ts';

async function prepare(t: TestContext, ssh: SavedSshConnection[] = [], sleepMs = async (_ms: number) => {}) {
  const { terminalService, directory } = await openBashTab(t);
  process.env.SHELL = '/bin/bash';
  const none = () => [];
  const automationManager = {
    listPlaybooks: none,
    listScripts: none,
    listTemplates: none,
    markPlaybookRun() {},
  };
  const deps = { terminalService, automationManager, getSettings: () => ({ connections: { ssh } }), sleepMs };
  return {
    run: (fields: Omit<Playbook, 'id' | 'name'>) =>
      executeWithFittingRunner(deps, { id: 'p', name: 'p', ...fields }),
    trace: () => readFileSync(join(directory, 'trace'), 'utf8'),
  };
}

/** A clock that the run's pauses move, and nothing else. */
function holdClock(t: TestContext) {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  return async (ms: number) => t.mock.timers.tick(ms);
}

test('a health check asks until the status is right or its time is up, and a failed one unwinds', async (t) => {
  const statuses = [503, 503, 200];
  const asked: unknown[] = [];
  const service = createServer((request, response) => {
    asked.push(request.url);
    response.writeHead(statuses.shift() ?? 500).end();
  }).listen(0, '127.0.0.1');
  t.after(() => service.close());
  await once(service, 'listening');
  const healthUrl = `http://127.0.0.1:${(service.address() as AddressInfo).port}/it's?a=1&b=2`;
  const { run, trace } = await prepare(t, [], holdClock(t));
  const check = step('', { kind: 'healthCheck', healthUrl, healthTimeoutSeconds: 20 });
  // The tab also shows what a server logs that an earlier step has started in the background.
  const logsRequests = step('curl() { echo "GET /"; command curl "$@"; }', { undo: 'printf undone > trace' });
  const { targets } = await run({ steps: [logsRequests, check, check] });
  assert.deepEqual(
    targets[0]!.steps.map(({ error }) => error),
    [undefined, undefined, 'healthCheck failed: HTTP 500 != 200 after 20s'],
  );
  assert.deepEqual(asked, Array(3 + 4).fill("/it's?a=1&b=2"));
  assert.equal(trace(), 'undone');
});

/** Connections with these names, all to one server of the test's own. */
async function startHosts(t: TestContext, names: string[]): Promise<SavedSshConnection[]> {
  const sshd = await startSshServer();
  t.after(() => sshd.close());
  const login = { host: sshd.host, port: sshd.port, username: 'alice', privateKeyPath: sshd.keyPath };
  return names.map((name) => ({ id: name, name, authMethod: 'privateKey', ...login }));
}

test('a step whose connection is lost says so', async (t) => {
  const { run } = await prepare(t, await startHosts(t, ['a']));
  const { targets } = await run({ targets: ['a'], steps: [step('kill -9 $PPID; sleep 60')] });
  assert.equal(targets[0]!.steps[0]!.error, 'exit code -1, the session ended');
});

test('targets that the runtime limit has kept from running fail the run', async (t) => {
  const targets = ['a', 'b', 'c', 'd', 'e'];
  const { run } = await prepare(t, await startHosts(t, targets), holdClock(t));
  const steps = [step('', { kind: 'wait', waitSeconds: 61 })];
  for (const [maxParallelTargets, onTargetError, expected] of [
    [1, 'stop', 'a b-late'],
    [2, 'stop', 'a b c-late'],
    [2, 'continue', 'a b c-late d-late e-late'],
  ] as const) {
    const record = await run({ steps, targets, maxRuntimeMinutes: 1, maxParallelTargets, onTargetError });
    const outcomes = record.targets.map(
      ({ target, error = '' }) => target + error.replace('playbook runtime limit exceeded', '-late'),
    );
    assert.deepEqual([outcomes.join(' '), record.ok], [expected, false]);
  }
});

test('a step whose desired state holds is skipped, and what stood before the run is not undone', async (t) => {
  const { run, trace } = await prepare(t);
  const ensure = (mark: string, state: string, expect = 'running') =>
    step(`printf ${mark} >> trace`, {
      // The check's own text holds what it expects; only its output counts.
      desiredState: { command: `echo ${state} # running`, expect },
      undo: `printf -- -${mark} >> trace`,
    });
  const steps = [ensure('A', 'running'), ensure('B', 'stopped'), ensure('C', 'stopped', ''), step('false')];
  const { targets } = await run({ steps });
  assert.deepEqual(
    [targets[0]!.steps[0]!.output, trace()],
    ['[skipped: already in desired state]', 'BC-C-B'],
  );
});

test('steps that ran out of their order are undone from the last that ran to the first', async (t) => {
  const { run } = await prepare(t);
  const { targets } = await run({
    steps: [
      step('touch new/file', { id: 'fill', dependsOn: ['make'], undo: 'rm new/file' }),
      step('mkdir new', { id: 'make', dependsOn: [], undo: 'rmdir new' }),
      step('false', { dependsOn: ['fill'] }),
    ],
  });
  assert.equal(targets[0]!.rollbackOk, true);
});
