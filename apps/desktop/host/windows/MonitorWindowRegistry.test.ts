/*
 * Records the service calls and the sent samples in one list, so that their order is checked too.
 * Three pages take the parts: one whose `send` fails, one that only retains and one that only
 * subscribes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { MonitorWindowRegistry } from './MonitorWindowRegistry.ts';

test('retaining keeps a machine polled, subscribing decides who hears of it, and a lost page gives up both', () => {
  const events: string[] = [];
  const registry = new MonitorWindowRegistry({
    start: (...args) => events.push(`start ${args.join(' ')}`),
    stop: (...args) => events.push(`stop ${args.join(' ')}`),
  });
  const createPage = (id: number, send = () => void events.push(`sent ${id}`)) => ({
    id,
    send,
    destroyed: new Listeners(),
    // Stays false for the broken page as well, so it is its failing `send` that gets it removed.
    isDestroyed: () => false,
  });
  const [broken, owner, reader] = [createPage(1, assert.fail), createPage(2), createPage(3)];
  const publish = (terminalId: string) => registry.publish({ terminalId } as ResourceMonitorSnapshot);

  registry.retain(broken, 'a', 500);
  // The id is trimmed, which makes this the same tab as `a`. The repeat below starts nothing, and
  // the blank id is ignored.
  registry.retain(owner, ' a ', 1000);
  registry.retain(owner, 'a', 2000);
  registry.retain(owner, ' ');
  for (const page of [broken, reader, reader]) registry.subscribe(page, 'a');
  // The reader never retained the tab, so nothing is stopped.
  registry.release(reader, 'a');
  for (const terminalId of ['a', 'b', ' ']) publish(terminalId);
  registry.unsubscribe(reader, 'a');
  publish('a');
  // The owner gives up its tab without having called `release`.
  owner.destroyed.notify();
  assert.deepEqual(events, [
    'start a window:1 500',
    'start a window:2 1000',
    'stop a window:1',
    'sent 3',
    'stop a window:2',
  ]);
});
