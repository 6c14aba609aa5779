import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { Probe } from '@tovrel/shared/observability/observability.ts';
import { AlertService } from './AlertService.ts';
import { IncidentLedger } from './IncidentLedger.ts';
import { UptimeWatchdog } from './UptimeWatchdog.ts';
import { watchdogReaction } from './watchdogReaction.ts';

const DB = { id: 'db', name: 'db', kind: 'ssh', address: 'db.example' } as const;

test('a target that goes down raises alerts and one incident, however often it does', async () => {
  let isAlive = false;
  const lines: string[] = [];
  const received: string[] = [];
  const incidentLedger = new IncidentLedger();
  const alertService = new AlertService({
    channels: [
      { name: 'pager', send: async ({ severity, title }) => String(received.push(`${severity} ${title}`)) },
    ],
  });
  const watchdog = new UptimeWatchdog({
    probeSsh: () => isAlive,
    onTransition: watchdogReaction({ alertService, incidentLedger, log: (line) => lines.push(line) }),
  });
  const states: string[] = [];
  for (isAlive of [false, false, false, false, true, false, false, false]) {
    watchdog.upsert(DB);
    states.push((await watchdog.probe('db')).state);
    await setImmediate();
  }
  assert.equal(states.join(), 'degraded,degraded,down,down,up,degraded,degraded,down');
  assert.equal(lines[0], '[watchdog] db: unknown -> degraded');
  assert.equal(lines.length, 5);
  assert.deepEqual(received, ['warning db is degraded', 'critical db is down', 'warning db is up']);
  assert.deepEqual(
    incidentLedger
      .list()
      .map(({ title, severity, timeline }) => [title, severity, timeline.map(({ text }) => text)]),
    [['db down', 'sev2', ['liveness probe failed', 'liveness probe failed']]],
  );
});

test('each kind of probe has its own measure of success', async () => {
  const watchdog = new UptimeWatchdog({
    probeHttp: Number,
    probeTcp: (_address, port) => port === 22,
    probeSsh: () => Promise.reject(new Error('refused')),
  });
  const cases: [kind: string, address: string, expect: number | undefined, state: string, error?: string][] =
    [
      ['http', '399', undefined, 'up'],
      ['http', '400', undefined, 'down'],
      ['http', '200', 204, 'down'],
      ['http', '404', 404, 'up'],
      ['ssh', '', undefined, 'down', 'refused'],
      ['tcp', '', 80, 'down'],
      ['command', '', undefined, 'down', 'no command prober configured'],
      ['icmp', '', undefined, 'down', 'unknown probe kind icmp'],
      ['tcp', '', undefined, 'up'],
    ];
  for (const [kind, address, expect, state, error] of cases) {
    watchdog.upsert({ ...DB, kind: kind as Probe['kind'], address, expect, downAfter: 1 });
    const status = await watchdog.probe('db');
    assert.deepEqual([status.state, status.lastError], [state, error], `${kind} ${address}`);
  }
  await assert.rejects(watchdog.probe('x'), { message: 'no watchdog target "x"' });
});

test('only due targets are probed, and overlapping probes report a change once', async (t) => {
  let now = 0;
  const onTransition = t.mock.fn();
  const watchdog = new UptimeWatchdog({ probeSsh: () => true, now: () => now, onTransition });
  watchdog.upsert(DB);
  await Promise.all([watchdog.probeDue(), watchdog.probe('db')]);
  assert.equal(onTransition.mock.callCount(), 1);
  now = 59_999;
  assert.equal((await watchdog.probeDue()).length, 0);
  now++;
  assert.equal((await watchdog.probeDue()).length, 1);
});
