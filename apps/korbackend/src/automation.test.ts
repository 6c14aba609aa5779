import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, type TestContext, test } from 'node:test';
import { NatsEventBus } from '@tovrel/backend/services/automation/triggers/mesh/NatsEventBus.ts';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { prepareNatsServer } from '@tovrel/testing/network/natsServer.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { step } from '@tovrel/testing/playbookSteps.ts';
import { startServer } from '@tovrel/testing/startServer.ts';

type EventPush = { sessionId?: string; payload?: AgentEvent } | undefined;

/** A server process with a model that calls the tools that the test names, and an operator who allows all. */
async function start(t: TestContext, settings: object = {}, dataDir?: string) {
  const model = await startScriptedModel();
  t.after(() => model.close());
  const env = {
    KORBACKEND_MODEL: 'm',
    KORBACKEND_API_KEY: model.apiKey,
    KORBACKEND_BASE_URL: model.baseUrl,
    SHELL: '/bin/bash',
    TOVREL_RATE_LIMIT_BURST: '100000',
  };
  const server = await startServer(t, { env, dataDir });
  const client = await server.connect();
  const set = (patch: object) => client.call('settings:set', { settings: patch });
  const { models } = await client.call<{ models: { items: object[] } }>('settings:get');
  await set({
    commandPolicyMode: 'smart',
    experimental: { taskFinishGuardEnabled: false },
    models: { items: models.items.map((item) => ({ ...item, baseUrl: model.baseUrl })) },
    ...settings,
  });

  /** Each call has a chat of its own. */
  const begin = (name: string, args: Record<string, unknown>) => {
    const sessionId = crypto.randomUUID();
    model.expect([{ call: name, args }], { session: sessionId }).expect('Done.', { session: sessionId });
    const event = async <Type extends AgentEvent['type']>(type: Type) => {
      const push = await client.push<EventPush>(
        (seen) => seen?.sessionId === sessionId && seen.payload?.type === type,
      );
      return push?.payload as Extract<AgentEvent, { type: Type }>;
    };
    void event('command_ask').then(({ approvalId }) =>
      client.call('agent:replyCommandApproval', { approvalId, decision: 'allow' }),
    );
    const done = client.request('agent:startTask', { sessionId, userInput: sessionId });
    return { sessionId, answer: done.then(async () => String((await event('tool_call')).output)) };
  };
  const call = (name: string, args: Record<string, unknown>) => begin(name, args).answer;
  /** Stores a playbook and starts it under an approved change. */
  const beginChange = async (playbook: object) => {
    await set({ automation: { playbooks: [{ id: 'p', name: 'p', ...playbook }] } });
    const changeId = /chg-\S+/.exec(await call('manage_change', { action: 'plan', name: 'p' }))![0];
    await call('manage_change', { action: 'approve', changeId });
    return { changeId, ...begin('manage_change', { action: 'run', changeId }) };
  };
  return { server, client, set, begin, call, beginChange };
}

async function startWithMachine(t: TestContext, machine: 'local' | 'ssh') {
  const started = await start(t);
  if (machine === 'local') return { ...started, sshd: undefined, home: started.server.dataDir, targets: [] };
  const sshd = await startSshServer();
  t.after(() => sshd.close());
  const login = { host: sshd.host, port: sshd.port, username: 'alice', privateKeyPath: sshd.keyPath };
  await started.set({ connections: { ssh: [{ id: 's', name: 'web', authMethod: 'privateKey', ...login }] } });
  return { ...started, sshd, home: sshd.homeOf('alice'), targets: ['web'] };
}

const reached = (home: string) => waitFor('the step', () => existsSync(join(home, 'reached')));
const HELD = 'touch reached; until [ -e go ]; do sleep 0.05; done';

// Side by side, so that the wait for the clock's minute costs the others nothing.
describe('automation on a running server', { concurrency: 3, timeout: 600_000 }, () => {
  test("a task and a schedule trigger fire on the clock's minute", async (t) => {
    const { server, set, call } = await start(t);
    const cron = '* * * * *';
    await set({
      automation: {
        playbooks: [{ id: 'p', name: 'p', steps: [step('touch reached')] }],
        triggers: [{ id: 't', name: 't', enabled: true, kind: 'schedule', cron, playbookId: 'p' }],
      },
    });
    await call('manage_scheduled_task', { action: 'create', name: 'tick', cron, command: 'echo ran > tick' });
    await server.printed('task "tick" finished: 1/1 target(s) ok');
    await reached(server.dataDir);
    assert.equal(readFileSync(join(server.dataDir, 'tick'), 'utf8'), 'ran\n');
    assert.match(await call('manage_scheduled_task', { action: 'history' }), /last ok at \S+:00\.000Z/);
    assert.match(await call('manage_scheduled_task', { action: 'list' }), /lastRun=/);
  });

  for (const machine of ['local', 'ssh'] as const) {
    test(`a playbook that fails or hangs half-way leaves the ${machine} machine as it found it`, async (t) => {
      const { home, targets, beginChange } = await startWithMachine(t, machine);
      const prepare = step('mkdir -p app; cd app; echo old > conf');
      const change = [
        step('cp conf conf.bak; echo new > conf', { undo: 'mv conf.bak conf' }),
        step('mkdir release', { undo: 'rm -r release' }),
      ];
      const endings = [
        [step('test -e missing'), /exit code 1/],
        [step('true', { validate: { command: 'cat conf', expect: 'newer' } }), /validation=FAIL/],
        [step('sleep 600\ntouch too-late', { timeoutSeconds: 2, undo: 'rm -f lock' }), /timed out after 2s/],
      ] as const;
      for (const [last, reason] of endings) {
        const { answer } = await beginChange({ targets, steps: [prepare, ...change, last] });
        assert.match(await answer, /status=rolled_back/);
        assert.match(await answer, reason);
        assert.deepEqual(readdirSync(join(home, 'app')), ['conf']);
        assert.equal(readFileSync(join(home, 'app/conf'), 'utf8'), 'old\n');
      }
    });
  }

  test('a lost connection ends in a failed change whose rollback is known not to have run', async (t) => {
    const { home, targets, sshd, call, beginChange } = await startWithMachine(t, 'ssh');
    const steps = [step('mkdir made', { undo: 'rm -r made' }), step(HELD)];
    const { changeId, answer } = await beginChange({ targets, steps });
    await reached(home);
    await sshd!.crash();
    assert.match(await answer, /rolled back WITH FAILURES/);
    assert.match(
      await call('manage_change', { action: 'status', changeId }),
      /status=failed[\s\S]*\[execute\] web step 2: FAILED[\s\S]*\[rollback\] web step 1: FAILED/,
    );
  });

  test('a change outlives the stop of its chat and is closed by what it did', async (t) => {
    const { server, client, call, beginChange } = await start(t);
    const { changeId, sessionId } = await beginChange({ steps: [step(HELD), step('touch last')] });
    const status = () => call('manage_change', { action: 'status', changeId });
    await reached(server.dataDir);
    await client.call('agent:stopTask', { sessionId });
    assert.match(await status(), /status=executing/);
    await client.call('terminal:write', { terminalId: 'local-main', data: 'touch go\n' });
    await waitFor('the end of the change', async () => (await status()).includes('status=committed'));
    assert.ok(existsSync(join(server.dataDir, 'last')));
  });

  for (const [signal, reason, failure] of [
    ['SIGKILL', /process exited before completion/, /: the process ended during the run$/],
    ['SIGTERM', /shut down during the run/, /: web, step 2: the application is shutting down$/],
  ] as const) {
    test(`after ${signal} a change is aborted, with the steps that it had done and without its tab`, async (t) => {
      const { server, home, targets, beginChange } = await startWithMachine(t, 'ssh');
      const { changeId } = await beginChange({ targets, steps: [step('true'), step(HELD), step('true')] });
      await reached(home);
      await server.stop(signal);
      const { client, call } = await start(t, {}, server.dataDir);
      const status = await call('manage_change', { action: 'status', changeId });
      assert.match(status, /status=aborted[\s\S]*web step 1: ok/);
      assert.match(status, reason);
      assert.match(await call('manage_playbook', { action: 'get', id: 'p' }), failure);
      assert.doesNotMatch(status, /step 2: ok|step 3/);
      assert.doesNotMatch(JSON.stringify(await client.call('terminal:list')), /sch-/);
    });
  }

  test('a task that the server did not outlive has failed', async (t) => {
    const { server, set, begin } = await start(t);
    const task = { id: 't', name: 't', cron: '0 0 1 1 *', enabled: true, command: HELD };
    await set({ automation: { scheduledTasks: [task] } });
    void begin('manage_scheduled_task', { action: 'runNow', id: 't' });
    await reached(server.dataDir);
    await server.stop('SIGKILL');
    const next = await start(t, {}, server.dataDir);
    assert.match(await next.call('manage_scheduled_task', { action: 'history' }), /last FAILED at 20/);
    assert.match(next.server.output(), /task "t" was under way since 20.* when the process ended/);
  });

  test('servers fire on each other, never on their echo, and again when the mesh is back', async (t) => {
    const nats = await prepareNatsServer(t);
    const trigger = { enabled: true, action: 'propose-change', playbookId: 'p', cooldownSeconds: 0 };
    const startNode = async () => {
      const { server } = await start(t, {
        nats: { url: nats.url, reconnectTimeWait: 50 },
        automation: {
          playbooks: [{ id: 'p', name: 'p', requireApproval: true, steps: [step('true')] }],
          triggers: [
            {
              ...trigger,
              id: 'down',
              name: 'down',
              kind: 'pattern',
              match: 'link-\\d DOWN',
              matchMode: 'regex',
            },
            { ...trigger, id: 'hook', name: 'hook', kind: 'webhook' },
          ],
        },
      });
      // The mesh's settings are read at the start, which does not wait for the mesh.
      await server.stop();
      return start(t, {}, server.dataDir);
    };
    const nodes = await Promise.all([startNode(), startNode()]);
    const firesOf = ({ call }: (typeof nodes)[0]) => call('manage_trigger', { action: 'fires', limit: 200 });

    for (const round of [1, 2]) {
      await nats.start();
      const outsider = new NatsEventBus({ servers: nats.url });
      await outsider.connect();
      /** Messages keep their order: a node that has fired on this one has dealt with all before it. */
      const signal = async (reason: string) => {
        for (const node of nodes) {
          await waitFor(reason, async () => {
            outsider.publishTriggerFire({ triggerId: 'hook', reason });
            return (await firesOf(node)).includes(reason);
          });
        }
      };
      await signal(`joined ${round}`);
      const printed = Promise.withResolvers<void>();
      await outsider.onTermData(
        (event) => JSON.stringify(event).includes(`link-${round} DOWN`) && printed.resolve(),
      );
      const data = `printf 'link-%s DOWN\\n' ${round}\n`;
      await nodes[0].client.call('terminal:write', { terminalId: 'local-main', data });
      await printed.promise;
      await signal(`printed ${round}`);
      for (const node of nodes) {
        const fires = (await firesOf(node)).match(/down \(pattern\).* proposed change chg-/g);
        assert.equal(fires?.length, round);
      }
      await outsider.close();
      await nats.kill();
    }
    assert.match(await nodes[1].call('manage_change', { action: 'list' }), /\[planned\] "p"/);
    for (const { server } of nodes) {
      await server.printed('NATS mesh joined.');
      assert.match(server.output(), /NATS mesh unavailable: .*NATS mesh joined\./s);
    }
  });
});
