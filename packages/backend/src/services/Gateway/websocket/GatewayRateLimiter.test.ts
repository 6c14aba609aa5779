import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GatewayRateLimiter } from './GatewayRateLimiter.ts';

function limiterWithClock(options: { refillPerSecond?: number } = {}) {
  const clock = { now: 1_000_000 };
  return { clock, limiter: new GatewayRateLimiter({ ...options, now: () => clock.now }) };
}

test('a burst is bounded, a refused request costs nothing, and the bucket refills with time only', () => {
  const { clock, limiter } = limiterWithClock({ refillPerSecond: 0.5 });
  const burst = Array.from({ length: 60 }, () => limiter.check('a'));
  assert.deepEqual(burst[0], { allowed: true, remaining: 59 });
  assert.ok(burst.every((decision) => decision.allowed));

  const refusal = { allowed: false, remaining: 0, retryAfterMs: 2000, reason: 'rate-limited' };
  assert.deepEqual(limiter.check('a'), refusal);
  assert.deepEqual(limiter.check('a'), refusal);
  assert.equal(limiter.check('b').allowed, true);

  clock.now -= 5000;
  assert.deepEqual(limiter.check('a'), refusal);
  clock.now += 5000 + 60_000;
  assert.equal(limiter.check('a').remaining, 29);
  clock.now += 3_600_000;
  assert.equal(limiter.check('a').remaining, 59);
});

test('failed logins in a row lock a client out for a while; a success clears them', () => {
  const { clock, limiter } = limiterWithClock();
  for (let failure = 0; failure < 4; failure++) limiter.recordAuthFailure('a');
  limiter.recordAuthSuccess('a');
  for (let failure = 0; failure < 4; failure++) assert.equal(limiter.recordAuthFailure('a').allowed, true);

  assert.deepEqual(limiter.recordAuthFailure('a'), {
    allowed: false,
    remaining: 0,
    retryAfterMs: 60_000,
    reason: 'locked-out',
  });
  assert.equal(limiter.isLockedOut('a'), true);
  clock.now += 60_000;
  assert.equal(limiter.isLockedOut('a'), false);
  assert.deepEqual(limiter.recordAuthFailure('a'), { allowed: true, remaining: 4 });
});

test('a system clock that is set back keeps nobody out', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 7_200_000 });
  const limiter = new GatewayRateLimiter({ capacity: 1, refillPerSecond: 1e9, authLockoutMs: 0 });
  limiter.check('a');
  for (let failure = 0; failure < 5; failure++) limiter.recordAuthFailure('a');
  t.mock.timers.setTime(0);
  assert.equal(limiter.check('a').allowed, true);
  assert.equal(limiter.isLockedOut('a'), false);
});
