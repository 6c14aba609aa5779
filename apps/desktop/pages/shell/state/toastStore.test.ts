/*
 * Checks when toasts go, on a mocked setTimeout that moves only by tick, so the limits are exact
 * to the millisecond.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ToastStore } from './toastStore.ts';

test('each toast keeps its own time, and one without a duration stays', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const toasts = new ToastStore();
  const titles = () => toasts.items.map(({ title }) => title);
  // An explicit undefined still takes the default of 4500 ms, while the 0 below starts no timer at
  // all.
  toasts.push({ title: 'default', duration: undefined });
  const clicked = toasts.push({ title: 'clicked' });
  toasts.push({ title: 'lasting', duration: 0 });
  assert.match(clicked, /^toast-\d+-[0-9a-z]{5}$/);

  toasts.dismiss(clicked);
  // The second call finds no such item and returns early.
  toasts.dismiss(clicked);
  t.mock.timers.tick(4499);
  assert.deepEqual(titles(), ['default', 'lasting']);
  t.mock.timers.tick(1);
  assert.deepEqual(titles(), ['lasting']);
});

test('no toast goes while a dialog is open, and each has its whole time afterwards', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const toasts = new ToastStore();
  toasts.push({ title: 'before' });
  const releases = [toasts.hold(), toasts.hold()];
  toasts.push({ title: 'meanwhile' });
  t.mock.timers.tick(60_000);
  // One of two holds remains, so no timer starts yet.
  releases[0]!();
  t.mock.timers.tick(60_000);
  assert.equal(toasts.items.length, 2);
  releases[1]!();
  // Both toasts now start at a full 4500 ms, including the one whose timer the hold had cleared.
  t.mock.timers.tick(4499);
  assert.equal(toasts.items.length, 2);
  t.mock.timers.tick(1);
  assert.equal(toasts.items.length, 0);
});
