/*
 * Exercises the hub with small in-memory subscribers: what a newcomer is sent, how failures of
 * delivery and of state reading are contained, and how a filter narrows a state. The counters are
 * checked along with the results, since a failure must not leave them wrong.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LiveDashboardHub } from './LiveDashboardHub.ts';

function fail(): never {
  throw new Error('broken');
}

test('a newcomer gets the last published state, or a fresh one that counts as no publish', async () => {
  // Grows with each reading of the state, so the numbers seen tell a fresh state from a repeated
  // one.
  let at = 0;
  const hub = new LiveDashboardHub({ getState: () => ({ at: ++at }) });
  const seen: object[] = [];
  await hub.subscribe({ id: 'a', send: (state) => seen.push(state) });
  assert.deepEqual([hub.lastState(), hub.pushes()], [undefined, 0]);
  await hub.publish();
  const unsubscribe = await hub.subscribe({ id: 'a', send: (state) => seen.push(state) });
  // The first subscription reads state 1, the publish reads and sends 2, and the second
  // subscription replays 2 without a new reading. Reusing the id "a" replaces the subscriber,
  // hence a count of 1.
  assert.deepEqual(seen, [{ at: 1 }, { at: 2 }, { at: 2 }]);
  assert.deepEqual([hub.subscriberCount(), unsubscribe(), hub.unsubscribe('a')], [1, true, false]);
});

test('a failed delivery costs only itself, but a failed replay leaves no subscriber', async () => {
  const hub = new LiveDashboardHub({ getState: () => ({}), replayOnSubscribe: false });
  // The current count serves as the id, giving "0", "1" and "2", so none replaces another.
  for (const send of [() => {}, fail, () => {}])
    await hub.subscribe({ id: `${hub.subscriberCount()}`, send });
  // Two of three deliveries succeed, and the failing subscriber stays subscribed.
  assert.deepEqual([await hub.publish(), hub.subscriberCount()], [2, 3]);

  const broken = new LiveDashboardHub<object>({ getState: fail });
  await assert.rejects(broken.subscribe({ id: 'a', send() {} }), /broken/);
  await assert.rejects(broken.publish(), /broken/);
  assert.deepEqual([broken.subscriberCount(), broken.pushes()], [0, 0]);
});

test('a filter picks own sections of the scoped state, and one that makes no sense picks all', () => {
  const state = { hosts: ['a', 'b'], headline: 'All clear' };
  const hub = new LiveDashboardHub({
    getState: () => state,
    scopeToHost: (whole, host) => ({ ...whole, hosts: [host] }),
  });
  // Only "hosts" is an own key of the state; the inherited names, the absent one and the number
  // must be ignored.
  const sections = ['hosts', 'absent', 'constructor', '__proto__', 7];
  assert.deepEqual(hub.applyFilter(state, { host: 'b', sections }), { hosts: ['b'] });
  for (const filter of [undefined, null, 'hosts', { sections: [] }, { sections: 'hosts' }]) {
    // Strict equality demands the very same object, not a copy.
    assert.equal(hub.applyFilter(state, filter), state);
  }
});
