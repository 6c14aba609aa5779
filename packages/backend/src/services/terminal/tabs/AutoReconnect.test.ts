import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AutoReconnect, type AutoReconnectOptions } from './AutoReconnect.ts';

/** A scheduler whose timers fire when the test says so. */
function create(options: AutoReconnectOptions = {}) {
  const timers = new Map<NodeJS.Timeout, () => void>();
  const reconnect = new AutoReconnect({
    random: () => 0.5,
    setTimeoutFn: (callback) => {
      const timer = {} as NodeJS.Timeout;
      timers.set(timer, callback);
      return timer;
    },
    clearTimeoutFn: (timer) => timers.delete(timer),
    ...options,
  });
  const fire = () => {
    const [entry, ...others] = timers;
    assert.ok(entry, 'No attempt is pending.');
    assert.deepEqual(others, []);
    timers.delete(entry[0]);
    entry[1]();
  };
  return { reconnect, timers, fire };
}

test('delays double up to the limit and spread by the jitter', () => {
  const { reconnect } = create();
  const delays = [1, 2, 3, 4, 5, 6, 7, 8].map((attempt) => reconnect.delayForAttempt(attempt));
  assert.deepEqual(delays, [1000, 2000, 4000, 8000, 16_000, 32_000, 60_000, 60_000]);

  assert.equal(create({ random: () => 0 }).reconnect.delayForAttempt(1), 800);
  assert.equal(create({ random: () => 0.999 }).reconnect.delayForAttempt(1), 1200);
  const odd = create({ baseDelayMs: 0, maxDelayMs: -5, jitterRatio: 2, random: () => 0 }).reconnect;
  assert.equal(odd.delayForAttempt(3), 1);
});

test('attempts are counted as they fire, and the last one is followed by giving up', () => {
  const { reconnect, timers, fire } = create({ maxAttempts: 2 });
  const fired: number[] = [];
  const schedule = () =>
    reconnect.schedule(
      'tab',
      (attempt) => fired.push(attempt),
      (attempts) => fired.push(-attempts),
    );

  schedule();
  assert.deepEqual(schedule(), {
    terminalId: 'tab',
    nextAttempt: 1,
    nextDelayMs: 1000,
    attemptsFired: 0,
    active: true,
  });
  fire();
  assert.equal(reconnect.state('tab'), undefined);

  schedule();
  assert.equal(reconnect.cancel('tab'), true);
  assert.equal(schedule()?.nextAttempt, 2);
  fire();
  assert.equal(schedule(), undefined);
  assert.equal(timers.size, 0);
  assert.deepEqual(fired, [1, 2, -2]);

  reconnect.clear('tab');
  assert.equal(schedule()?.nextAttempt, 1);
});
