/*
 * Checks the limits that the saver puts on stored state, mostly by writing a checkpoint and
 * reading it back through `getTuple` or `list`. Inputs sit exactly at a limit or one above it, so
 * a shift by one shows. The last test passes in its own serializer, which throws prepared errors
 * in turn and so plays a process that runs out of memory.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CheckpointConfig } from './MemorySaver.ts';
import { SafeMemorySaver } from './SafeMemorySaver.ts';

/**
 * Names no checkpoint, so reading with it gives the newest one of the empty namespace.
 */
const thread: CheckpointConfig = { configurable: { thread_id: 't' } };

function createMessages(count: number) {
  return Array.from({ length: count }, (_, index) => ({ type: 'human', data: { content: `${index}` } }));
}

async function readBack(saver: SafeMemorySaver) {
  return (await saver.getTuple(thread))!.checkpoint.channel_values!;
}

test('a checkpoint holds shortened copies and leaves the live state as it is', async () => {
  const saver = new SafeMemorySaver();
  let nested: unknown = 1;
  // Nine objects around the 1 put it at depth 9, one deeper than the saver keeps; the innermost
  // object, at depth 8, survives.
  for (let level = 0; level < 9; level++) nested = { nested };
  const state = { messages: createMessages(41), exact: 'x'.repeat(8192), long: 'x'.repeat(8193), nested };
  await saver.put(thread, { id: 'a', channel_values: state }, {});

  const { messages, exact, long, nested: cut } = await readBack(saver);
  // The note takes one of the 40 places, so 39 of the 41 messages stay and two are dropped.
  assert.deepEqual(messages, [
    { type: 'system', content: '[checkpoint] dropped 2 older messages to stay under memory cap' },
    ...createMessages(41).slice(2),
  ]);
  assert.equal(exact, state.exact);
  assert.equal(long, `${state.exact}\n...[truncated 1 chars for checkpoint]...`);
  assert.equal(JSON.stringify(cut), JSON.stringify(nested).replace('1', '"[pruned: depth]"'));
  assert.equal(state.messages.length, 41);

  // Exactly 40 messages fit, so no note appears and nothing is dropped.
  await saver.put(thread, { id: 'b', channel_values: { messages: createMessages(40) } }, {});
  assert.deepEqual((await readBack(saver)).messages, createMessages(40));
});

test('each namespace keeps its newest 8 checkpoints with their writes', async () => {
  const saver = new SafeMemorySaver();
  for (let step = 0; step < 10; step++) {
    for (const checkpoint_ns of ['', 'sub']) {
      const config = { configurable: { thread_id: 't', checkpoint_ns } };
      // Both namespaces use the same ids, which would overwrite each other if they shared one
      // store. The returned configuration names the new checkpoint, and `putWrites` needs that id
      // to find it.
      const stored = await saver.put(config, { id: `${step}` }, { step });
      await saver.putWrites(stored, [['messages', createMessages(100)]], 'task');
    }
  }
  const kept = [];
  for await (const { checkpoint, pendingWrites } of saver.list(thread)) {
    kept.push(checkpoint.id);
    const [taskId, channel, value] = pendingWrites[0]!;
    assert.deepEqual([taskId, channel, (value as unknown[]).length], ['task', 'messages', 40]);
  }
  assert.deepEqual(kept, ['9', '8', '7', '6', '5', '4', '3', '2']);
  await saver.deleteThread('t');
  assert.equal(await saver.getTuple(thread), undefined);
});

test('running out of memory costs a run its checkpoint at most', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  let failures: Error[] = [];
  // A `put` serializes the checkpoint first and its metadata second, so the first failure in the
  // list always hits the checkpoint.
  const saver = new SafeMemorySaver((value) => {
    const failure = failures.shift();
    if (failure) throw failure;
    return JSON.stringify(value);
  });
  // Twenty messages are below the usual limit, so only the retry, which keeps 8, can shorten them.
  const checkpoint = { id: 'a', channel_values: { messages: createMessages(20) } };

  failures = [new RangeError('Invalid string length')];
  await saver.put(thread, checkpoint, { source: 'loop' });
  assert.deepEqual((await readBack(saver)).messages, createMessages(20).slice(-8));
  assert.deepEqual((await saver.getTuple(thread))!.metadata, { source: 'oom-pruned' });

  // Both attempts fail while serializing, before the store is touched. The run still gets a
  // configuration for `b`, but `a` remains the newest checkpoint.
  failures = [new Error('Array buffer allocation failed'), new Error('Cannot allocate')];
  const skipped = await saver.put(thread, { ...checkpoint, id: 'b' }, {});
  assert.deepEqual(skipped, { configurable: { thread_id: 't', checkpoint_ns: '', checkpoint_id: 'b' } });
  assert.equal((await saver.getTuple(thread))!.checkpoint.id, 'a');
  // One warning from the first `put`, whose retry succeeded, and two from the second.
  assert.equal(warn.mock.callCount(), 3);

  // The text does not speak of memory, so the error reaches the caller without a retry.
  failures = [new Error('Not serializable')];
  await assert.rejects(saver.put(thread, checkpoint, {}), /Not serializable/);
});
