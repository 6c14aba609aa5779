/*
 * Runs the status service against a real monitor service on a simulated machine with three tabs.
 * One array of tabs is shared and later shortened, and the clock is set relative to the time of
 * the first collection, so each diagnosis is reached in turn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MonitoredMachine, sectionsOutput } from '@tovrel/testing/observability/MonitoredMachine.ts';
import { ResourceMonitorService } from '../monitor/ResourceMonitorService.ts';
import { MonitorStatusService } from './MonitorStatusService.ts';

test('every tab of a machine is diagnosed by the one session that samples it', async (t) => {
  const machine = new MonitoredMachine(async () => sectionsOutput({}));
  const tabs = [
    machine.openTab('a'),
    machine.openTab('b'),
    machine.openTab('c', { runtimeState: 'initializing' }),
  ];
  const monitor = new ResourceMonitorService(machine);
  t.after(() => monitor.stopAll());
  let now = 0;
  const status = new MonitorStatusService(monitor, { getDisplayTerminals: () => tabs }, () => now);
  const diagnosisOfB = () => status.report().entries[1]?.diagnosis;
  assert.deepEqual(status.summary().split('\n'), [
    'publisher=NOT WIRED',
    'terminals=3',
    'issues=4:',
    '  - publisher_not_wired — createObservability may not have been called',
    '  - a: no_monitor_session',
    '  - b: no_monitor_session',
    '  - c: terminal_not_connected',
  ]);

  // The publisher is set before the start, so that the first sample settles this promise.
  const sampled = new Promise((resolve) => monitor.setPublisher(resolve));
  monitor.start('a', undefined, 30_000);
  // Asked before anything is awaited, while the first collection is running. Tab b shows the
  // session started for a.
  assert.equal(diagnosisOfB(), 'collection_stuck_in_flight');
  await sampled;
  const collectedAt = status.report().entries[0]!.lastCollectAt;
  // 44.6 seconds are past the limit and round to 45.
  now = collectedAt + 44_600;
  assert.equal(diagnosisOfB(), 'stale_collection (45s ago)');
  // An age of exactly 30 seconds still counts as normal.
  now = collectedAt + 30_000;
  tabs.pop();
  assert.equal(status.summary(), 'publisher=wired\nterminals=2\nall terminals collecting normally');
  tabs.length = 0;
  assert.deepEqual(status.report().issues, ['no_terminals — no terminals connected']);
});
