/*
 * Checks which Enter belongs to the input method during a composition, and which one is swallowed
 * just after it. Each test has its own tracker, and mocked timers make the 50 ms window exact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createImeCompositionTracker,
  markImeCompositionEnd,
  markImeCompositionStart,
  shouldLetImeHandleKeyDown,
  shouldSuppressPostCompositionEnter,
} from './imeComposition.ts';

const ENTER = { key: 'Enter' };

test('only an Enter inside a composition is left to the input method', () => {
  const tracker = createImeCompositionTracker();
  const isLeft = (event: object) => shouldLetImeHandleKeyDown(tracker, { ...ENTER, ...event });
  // In the last case the native key code 0 wins over the outer 229, since `??` passes over only
  // null and undefined.
  assert.deepEqual(
    [
      {},
      { nativeEvent: { isComposing: true } },
      { which: 229 },
      { nativeEvent: { keyCode: 0 }, keyCode: 229 },
    ].map(isLeft),
    [false, true, true, false],
  );
  markImeCompositionStart(tracker);
  assert.deepEqual([{}, { key: 'Escape' }].map(isLeft), [true, false]);
});

test('one Enter is swallowed within 50 ms of the end of a composition', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const tracker = createImeCompositionTracker();
  const swallows = (key: string) => shouldSuppressPostCompositionEnter(tracker, { key });
  markImeCompositionEnd(tracker);
  t.mock.timers.tick(40);
  // A second end restarts the window: at 80 ms, 40 of its 50 have passed.
  markImeCompositionEnd(tracker);
  t.mock.timers.tick(40);
  assert.deepEqual(['a', 'Enter', 'Enter'].map(swallows), [false, true, false]);

  markImeCompositionEnd(tracker);
  t.mock.timers.tick(50);
  assert.equal(swallows('Enter'), false);
});
