/*
 * Tests the scheduler against a clock that the tests move by hand, so that days pass in an
 * instant. hold builds a scheduler with one task that is due every minute unless told otherwise,
 * and its `after` moves the clock and runs a single tick. What fired is read from the list that
 * the run callback fills, and overlaps and failures from the scheduler's history. The first test
 * checks the cron functions on their own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import { expectedIntervalMinutes, nextRunUtc, validateCron } from '@tovrel/shared/automation/cron.ts';
import { type SchedulerOptions, SchedulerService } from './SchedulerService.ts';

/**
 * `fields` changes the task and `options` replaces callbacks; a test that passes its own `run`
 * leaves `fired` empty. Times are kept as UTC, cut to the form "01-01T10:01".
 */
function hold(from: string, fields: Partial<ScheduledTask>, options: Partial<SchedulerOptions> = {}) {
  let now = Date.parse(from);
  const fired: string[] = [];
  const scheduler = new SchedulerService({
    getTasks: () => [{ id: 't', name: 't', cron: '* * * * *', enabled: true, ...fields }],
    run: async (_task, at) => void fired.push(at.toISOString().slice(5, 16)),
    now: () => now,
    ...options,
  });
  // start notes the present time as the last tick, and stop takes away the real timer but keeps
  // that time. Without the pair, the first tick would look at the current minute alone and find
  // nothing to catch up on.
  scheduler.start();
  scheduler.stop();
  // The clock moves before the tick, and a negative number sets it back.
  const after = (minutes: number) => {
    now += minutes * 60_000;
    return scheduler.tick();
  };
  return { scheduler, fired, after };
}

test('expressions are read, and broken ones are named', () => {
  assert.deepEqual(['*/15 * * * *', '0 9 * * 1-5', '0 0 * 1 *'].map(expectedIntervalMinutes), [15, 288, 46]);
  // Both day fields must match: 2031-06-13 is the first Friday the 13th of that year. If one were
  // enough, Friday 2031-01-03 would come first.
  assert.deepEqual(nextRunUtc('0 0 13 * 5', new Date('2031-01-01')), new Date('2031-06-13'));
  assert.deepEqual(validateCron('1,,2 * * * *'), { ok: false, reason: 'invalid field "1,,2"' });
  // Wrong in four ways: a minute above 59, a day that February never has, a step of zero, and a
  // nickname in place of five fields.
  for (const cron of ['75 * * * *', '0 0 30 2 *', '*/0 * * * *', '@daily'])
    assert.equal(validateCron(cron).ok, false);
});

test('a task fires once on each side of a change of daylight-saving time', async () => {
  const { fired, after } = hold('2031-03-29T00:00Z', { cron: '0 9 * * *', timezone: 'Europe/Berlin' });
  // Two days, minute by minute. Nine o'clock in Berlin is 08:00 UTC on the 29th and 07:00 UTC on
  // the 30th, when summer time has begun.
  for (let minute = 0; minute < 2880; minute++) await after(1);
  assert.deepEqual(fired, ['03-29T08:00', '03-30T07:00']);
});

test('after a sleep only a task that catches up fires, and once', async () => {
  for (const catchUp of [true, false]) {
    const { fired, after } = hold('2031-01-01T10:05Z', { cron: '0 * * * *', catchUp });
    // The tick at 13:05 walks 11:00, 12:00 and 13:00, all of them past. Catching up fires for the
    // earliest and drops the other two, as a task fires once a tick.
    await after(180);
    assert.deepEqual(fired, catchUp ? ['01-01T11:00'] : []);
  }
});

test('a task that still runs is skipped, which counts as a failure until a run succeeds', async () => {
  const skips: string[] = [];
  const run = Promise.withResolvers<undefined>();
  const { scheduler, after } = hold(
    '2031-01-01T10:00Z',
    {},
    { run: () => run.promise, onSkip: (_task, why) => skips.push(why) },
  );
  const { history } = scheduler;
  // Not awaited, as the run is still open. It is already in the history when `after` returns, so
  // the next two ticks find it under way.
  const first = after(1);
  await after(1);
  await after(1);
  assert.deepEqual(skips, ['overlap-skip', 'overlap-skip']);
  assert.deepEqual(history.underWay('t'), [{ at: '2031-01-01T10:01:00.000Z', skipped: 2 }]);
  assert.equal(history.consecutiveFailures('t'), 2);
  run.resolve(undefined);
  // The success is recorded before this tick ends, which sets the count of failures from 2 back to
  // 0.
  await first;
  assert.deepEqual([history.underWay('t'), history.consecutiveFailures('t')], [[], 0]);
});

test('a task that is due joins a run that hangs on some of its machines; one that is asked for does not', async () => {
  const fired: Date[] = [];
  const run = (_task: ScheduledTask, at: Date) => {
    fired.push(at);
    return fired.length === 1 ? new Promise<undefined>(() => {}) : Promise.resolve(undefined);
  };
  const { scheduler, after } = hold('2031-01-01T10:00Z', {}, { run, canJoin: () => true });
  void after(1);
  await after(1);
  assert.equal(fired.length, 2);
  const task = { id: 't', name: 't', cron: '* * * * *', enabled: true };
  // runNow does not ask canJoin, so the first run, which never ends, is enough to refuse it.
  assert.deepEqual(await scheduler.runNow(task), { ran: false, reason: 'overlap-skip' });
});

test('a host that keeps no schedule records nothing', async () => {
  const due: string[] = [];
  const told = hold('2031-01-01T10:00Z', {}, { onDue: ({ id }) => due.push(id) });
  await told.after(1);
  // onDue takes the place of the run, so neither `fired` nor the history gets an entry.
  assert.deepEqual([due, told.fired, told.scheduler.history.history('t')], [['t'], [], []]);
});

test('a task that hangs holds up the others of its minute for a while only', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const fired: string[] = [];
  const { after } = hold(
    '2031-01-01T10:00Z',
    {},
    {
      getTasks: () => ['hangs', 'next'].map((id) => ({ id, name: id, cron: '* * * * *', enabled: true })),
      run: async ({ id }) => {
        fired.push(id);
        if (id === 'hangs') await new Promise(() => {});
      },
      onMinute: () => fired.push('minute'),
    },
  );
  const tick = after(1);
  // Gives pending promises their chance to go on. That "next" has still not fired shows that it
  // waits for the turn of "hangs".
  await setImmediate();
  assert.deepEqual(fired, ['hangs']);
  // Exactly the two minutes that a turn may last. The minute hook comes last, after both tasks.
  t.mock.timers.tick(120_000);
  await tick;
  assert.deepEqual(fired, ['hangs', 'next', 'minute']);
});

test('a clock that was wrong is followed when it is set right, and a small step back repeats no run', async () => {
  const { fired, after } = hold('2031-01-01T10:00Z', {});
  // From 10:00 the clock shows 10:01, 9:59, 10:00, 10:01, 10:02, 7:02 and 7:03. The step back of
  // two minutes is waited out, so 10:01 does not fire again; the one of three hours is followed,
  // and firing resumes at 7:03.
  for (const minutes of [1, -2, 1, 1, 1, -180, 1]) await after(minutes);
  assert.deepEqual(fired, ['01-01T10:01', '01-01T10:02', '01-01T07:03']);
});
