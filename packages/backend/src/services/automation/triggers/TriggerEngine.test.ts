import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { TriggerEngine } from './TriggerEngine.ts';

test('a storm of matches fires each trigger once a cooldown, and no more at a time than the cap', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  let now = Date.parse('2031-01-01');
  const running: (() => void)[] = [];
  const engine = new TriggerEngine({
    now: () => now,
    maxConcurrent: 2,
    runPlaybook: () => new Promise((resolve) => running.push(() => resolve('ok'))),
    proposeChange: async () => 'ok',
  });
  for (const name of ['a', 'b', 'c']) {
    engine.upsert({
      name,
      enabled: true,
      kind: 'pattern',
      match: 'DOWN',
      playbookId: 'p',
      cooldownSeconds: 60,
    });
  }
  let seen = 0;
  const storm = async () => {
    for (let line = 0; line < 1000; line++) engine.handleTerminalData('tab', `port ${line} DOWN\r\n`);
    for (const finish of running.splice(0)) finish();
    await setImmediate();
    const names = engine.listFires().map(({ triggerName }) => triggerName);
    const fresh = names.slice(0, names.length - seen);
    seen = names.length;
    return fresh.toReversed().join('');
  };
  const fired: string[] = [];
  // The last step is that of a clock that was a day ahead.
  for (const seconds of [0, 0, 59, 1, -86_400]) {
    now += seconds * 1000;
    fired.push(await storm());
  }
  assert.deepEqual(fired, ['ab', 'c', '', 'ab', 'ab']);

  engine.reloadFrom(engine.list().map((trigger) => ({ ...trigger, lastFiredAt: now + 86_400_000 })));
  assert.equal(await storm(), 'c');
  const told = warn.mock.calls.map(({ arguments: [line] }) => String(line));
  assert.deepEqual(
    told.map((line) => /"(.)" matched, but does not fire/.exec(line)?.[1]),
    ['c', 'c'],
  );
});

test('a schedule as long as its cooldown fires each time, however late in its minute, and once after a sleep', () => {
  let now = 0;
  const engine = new TriggerEngine({
    now: () => now,
    runPlaybook: async () => 'ok',
    proposeChange: async () => 'ok',
    maxConcurrent: 10,
  });
  engine.upsert({ name: 't', enabled: true, kind: 'schedule', cron: '*/5 * * * *', playbookId: 'p' });
  const start = Date.parse('2031-01-01T10:00Z');
  for (const [minutes, lateMs] of [
    [0, 8],
    [5, 2],
    [10, 9000],
    [15, 1],
  ] as const) {
    now = start + minutes * 60_000 + lateMs;
    engine.fire_schedule(new Date(start + minutes * 60_000));
  }
  assert.equal(engine.listFires().length, 4);
  now = start + 60 * 60_000;
  for (let minutes = 20; minutes <= 60; minutes += 5)
    engine.fire_schedule(new Date(start + minutes * 60_000));
  assert.equal(engine.listFires().length, 5);
});
