/*
 * Checks which states the start-up barrier pushes to the windows and with which one it settles.
 * The coordinator and its state builders are real; only the shell is replaced, by one that records
 * each broadcast in `pushed`. Both tests hand a task to `run` and await `settled`, so they need no
 * timers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HistoryMigrationState } from '@tovrel/shared/chat/historyMigration.ts';
import { HistoryMigrationCoordinator } from './HistoryMigrationCoordinator.ts';
import { INITIAL_HISTORY_STARTUP_STATE as INITIAL } from './startupStates.ts';

function createBarrier() {
  const pushed: HistoryMigrationState[] = [];
  const barrier = new HistoryMigrationCoordinator({
    handle() {},
    broadcast: (_channel, state) => pushed.push(state as HistoryMigrationState),
  });
  return { barrier, pushed };
}

test('a finished migration keeps the windows waiting until the one task has made everything ready', async () => {
  const { barrier, pushed } = createBarrier();
  barrier.run(async () => {
    barrier.updateProgressState({
      ...INITIAL,
      status: 'running',
      blocking: false,
      percent: 40,
      error: 'stale',
    });
    barrier.updateProgressState({
      ...INITIAL,
      status: 'done',
      ready: true,
      blocking: false,
      detectedLegacy: true,
    });
    // Suspends the task, so that the second `run` below comes while the first is still under way.
    await Promise.resolve();
    barrier.markReady();
  });
  barrier.run(async () => barrier.markError('A second task has run.'));
  assert.deepEqual(await barrier.settled, pushed.at(-1));
  // The migration's own `done` arrives as `running` and still blocking; only `markReady` lets the
  // windows go. The last column would show `stale` if the error of a running state were kept.
  assert.deepEqual(
    pushed.map(({ status, blocking, percent, totalUnits, message, error }) => [
      status,
      blocking,
      percent,
      totalUnits,
      error ?? message,
    ]),
    [
      ['running', true, 40, 0, 'Checking stored conversations.'],
      ['running', true, 100, 1, 'Conversation history migration finished. Finishing application startup.'],
      ['done', false, 100, 1, 'Conversation history migration finished.'],
    ],
  );
});

test("a failure settles the barrier, under the migration's own title when it has given one", async (t) => {
  t.mock.method(console, 'error', () => {});
  // Without a title no error state has been set, so `run` marks the failure itself under the
  // default title. With one, the state is already `error` and `run` leaves it alone.
  for (const title of [undefined, 'Conversation history migration failed']) {
    const { barrier } = createBarrier();
    // Throws synchronously instead of rejecting; `Promise.try` brings both to the same handler.
    barrier.run(() => {
      if (title) barrier.updateProgressState({ ...INITIAL, status: 'error', title, error: 'disk' });
      throw new Error('disk');
    });
    assert.partialDeepStrictEqual(await barrier.settled, {
      status: 'error',
      phase: 'error',
      blocking: true,
      error: 'disk',
      title: title ?? 'Application startup failed',
    });
  }
});
