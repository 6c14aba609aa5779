/*
 * Drives the recovery hints through real listener lists and a fake page that records what it is
 * sent. One wake-up and two display changes go in, and the recorded hints are compared in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { changedMetrics } from '../shell/chromium/displays.ts';
import type { DesktopShell, Display, ShellWindow } from '../shell/DesktopShell.ts';
import { sendRecoveryHints } from './recoveryHints.ts';

test("waking up and a change of a display's geometry are hinted at, a change of its colours is not", () => {
  const hints: unknown[] = [];
  const page = { isDestroyed: () => false, send: (_channel: string, hint: unknown) => void hints.push(hint) };
  // Both windows share the page, so a hint sent to the destroyed one would show up as a duplicate.
  const windows = [false, true].map((isGone) => ({ page, isDestroyed: () => isGone }) as ShellWindow);
  const shell: Pick<DesktopShell, 'power' | 'displayMetricsChanged'> = {
    power: new Listeners(),
    displayMetricsChanged: new Listeners(),
  };
  sendRecoveryHints({ ...shell, windows: () => windows });
  const display = { id: '1', scaleFactor: 1, colorDepth: 24 } as Display;
  shell.power.notify('resume');
  // Colour depth is not among the metrics that call for a hint, while the scale factor is.
  for (const change of [{ colorDepth: 30 }, { scaleFactor: 2 }]) {
    shell.displayMetricsChanged.notify(changedMetrics([display], [{ ...display, ...change }]));
  }
  assert.deepEqual(hints, [{ reason: 'resume' }, { reason: 'display-metrics-changed' }]);
});
