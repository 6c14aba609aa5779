/*
 * Checks the two waiting tools against mocked timers, so that waits of up to 120 seconds cost no
 * real time. A tool is started first and its promise handed to `runClock`, which moves the mocked
 * clock on second by second until the answer is there. The seconds it counts are thus the time
 * that the tool itself believes has passed. Each test enables the mock before it starts a tool,
 * because a timer made earlier would be a real one.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { wait, waitTerminalIdle } from './waitTools.ts';

/** Lets the clock run until the answer is there, and says how many seconds that took. */
async function runClock(t: TestContext, answer: Promise<string>): Promise<[text: string, seconds: number]> {
  let text: string | undefined;
  void answer.then((result) => {
    text = result;
  });
  for (let seconds = 0; ; seconds++) {
    // Only `setTimeout` is mocked, so this still gives a real turn of the event loop. Pending
    // promise callbacks run in it, among them those that set the next timer; a tick before that
    // would find no timer to fire. An answer that needs no timer therefore counts as 0 seconds.
    await setImmediate();
    if (text !== undefined) return [text, seconds];
    t.mock.timers.tick(1000);
  }
}

test('a pause lasts its time unless a notice comes, and releases whom it asked', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let interruptions = 0;
  const waiters: AbortSignal[] = [];
  const call = (answer: (signal: AbortSignal) => Promise<boolean>, signal?: AbortSignal) => {
    const { context } = createToolContext(createTerminalService(), {
      signal,
      markWaitInterruptedByQueuedInsertion: () => interruptions++,
      waitForQueuedInsertion: (waiting) => {
        waiters.push(waiting!);
        return answer(waiting!);
      },
    });
    return wait({ seconds: 7 }, context);
  };
  const never = () => new Promise<boolean>(() => {});

  assert.deepEqual(await runClock(t, call(never)), ['Waited for 7 seconds.', 7]);
  assert.deepEqual(
    await runClock(
      t,
      call(async () => false),
    ),
    ['Waited for 7 seconds.', 7],
  );
  assert.equal(interruptions, 0);
  assert.deepEqual(
    await runClock(
      t,
      call(async () => true),
    ),
    ['Wait ended early because a queued agent notification became available.', 0],
  );
  assert.equal(interruptions, 1);
  const run = new AbortController();
  // The call runs as far as its race before it returns, so the abort below meets a listener
  // already in place and the fourth waiter is already recorded.
  const stopped = call(never, run.signal);
  run.abort();
  await assert.rejects(stopped, { message: 'AbortError' });
  assert.deepEqual(
    waiters.map(({ aborted }) => aborted),
    [true, true, true, true],
  );
});

test('a tab is idle when its screen has not changed for some seconds', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const terminalService = createTerminalService({ backends: { local: new ScriptedBackend() } });
  terminalService.setRawEventPublisher(() => {});
  await terminalService.createTerminal({ type: 'local', id: 'local', title: 'Local', cols: 80, rows: 24 });
  // Polls at seconds 0 to 2 see three different screens and second 3 the first `done`; seconds 4
  // to 7 repeat it four times, hence 7.
  const screens = ['1', '2', '3'];
  t.mock.method(terminalService, 'getRecentOutput', () => screens.shift() ?? 'done');
  const { context } = createToolContext(terminalService);
  const [stable, seconds] = await runClock(t, waitTerminalIdle({ tabIdOrName: 'Local' }, context));
  assert.match(stable, /^The terminal has stabilized\. .*\n<terminal_content>\ndone\n<\/terminal_content>$/);
  assert.equal(seconds, 7);

  // An empty screen never counts as unchanged, so this wait uses up all 120 polls.
  t.mock.method(terminalService, 'getRecentOutput', () => '');
  const [timeout, limit] = await runClock(t, waitTerminalIdle({ tabIdOrName: 'Local' }, context));
  assert.match(timeout, /^Wait timeout: The terminal has been running for over 120s/);
  assert.equal(limit, 120);
});
