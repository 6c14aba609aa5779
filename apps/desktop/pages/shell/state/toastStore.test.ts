import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ToastStore } from './toastStore.ts';

test('each toast keeps its own time, and one without a duration stays', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const toasts = new ToastStore();
  const titles = () => toasts.items.map(({ title }) => title);
  toasts.push({ title: 'default', duration: undefined });
  const clicked = toasts.push({ title: 'clicked' });
  toasts.push({ title: 'lasting', duration: 0 });
  assert.match(clicked, /^toast-\d+-[0-9a-z]{5}$/);

  toasts.dismiss(clicked);
  toasts.dismiss(clicked);
  t.mock.timers.tick(4499);
  assert.deepEqual(titles(), ['default', 'lasting']);
  t.mock.timers.tick(1);
  assert.deepEqual(titles(), ['lasting']);
});
