/*
 * Drives the service through a fixed list of steps with a blocker whose first start and first stop
 * both throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SleepBlockerService } from './SleepBlockerService.ts';

test('one blocker is held while it is wanted, and a start that failed is tried again at the next change only', (t) => {
  t.mock.method(console, 'warn', () => {});
  const [start, stop] = [t.mock.fn(() => 7), t.mock.fn()];
  const service = new SleepBlockerService({ start, stop, isStarted: () => true });
  start.mock.mockImplementationOnce(assert.fail);
  stop.mock.mockImplementationOnce(assert.fail);
  // The blank reason is ignored. 'run' meets the failing start, and setEnabled(true) changes
  // nothing, so 'other' brings the second try. Switching off meets the failing stop, yet the
  // service no longer counts as blocking. The third start and the stop in dispose make 3 starts
  // and 2 stops.
  const steps: [() => void, boolean][] = [
    [() => service.setReasonActive(' ', true), false],
    [() => service.setReasonActive('run', true), false],
    [() => service.setEnabled(true), false],
    [() => service.setReasonActive('other', true), true],
    [() => service.setReasonActive('run', false), true],
    [() => service.setEnabled(false), false],
    [() => service.setEnabled(true), true],
    [() => service.dispose(), false],
  ];
  for (const [step, isBlocking] of steps) {
    step();
    assert.equal(service.isBlocking(), isBlocking, String(step));
  }
  assert.deepEqual([start.mock.callCount(), stop.mock.callCount()], [3, 2]);
});
