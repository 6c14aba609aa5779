/*
 * Checks the group against a write function that records its calls and then fails: who receives a
 * member's input, and what an observer sees as members pause, leave and return. Each test builds
 * its own enabled group, so nothing carries over between them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { autorun } from 'mobx';
import { BroadcastStore } from './broadcastStore.ts';

function groupOf(...ids: string[]) {
  const writes: [string[], string][] = [];
  const group = new BroadcastStore(async (targets, data) => {
    writes.push([targets, data]);
    // fanOut has returned its targets before this rejection is handled, so the answers below don't
    // depend on it.
    throw new Error('A failed write must reach nobody.');
  });
  for (const id of ids) group.addMember(id);
  group.setEnabled(true);
  return { group, writes };
}

test('input goes from a member, paused or not, to the other members that are not paused', () => {
  const { group, writes } = groupOf('a', 'b', 'c');
  group.togglePaused('b');
  assert.deepEqual(group.fanOut('a', 'ls\r'), ['c']);
  assert.deepEqual(group.fanOut('b', '\x03'), ['a', 'c']);
  assert.deepEqual(group.fanOut('outsider', 'reboot\r'), []);
  group.toggle();
  assert.deepEqual(group.fanOut('a', 'reboot\r'), []);
  assert.deepEqual(writes, [
    [['c'], 'ls\r'],
    [['a', 'c'], '\x03'],
  ]);
});

test('a member that leaves loses its pause, and readers follow every change', () => {
  const { group } = groupOf('a', 'b');
  const seen: string[] = [];
  const stop = autorun(() => seen.push(group.activeMemberIds.join('')));
  group.setPaused('a', true);
  group.toggleMember('a');
  group.toggleMember('a');
  group.prune(new Set(['a']));
  group.clear();
  stop();
  // Rejoining puts "a" behind "b", hence "ba"; with its pause kept it would stay "b". The set
  // drops repeated values.
  assert.deepEqual([...new Set(seen)], ['ab', 'b', 'ba', 'a', '']);
  assert.equal(group.enabled, false);
});
