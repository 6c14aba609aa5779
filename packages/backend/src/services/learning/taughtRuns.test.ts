/*
 * Runs whole tasks through a real agent host with a scripted model to see that lessons, probes and
 * goals in the store affect later runs. Each test attaches its own store to the host before it
 * dispatches anything, then inspects the prompts the model received, the events and the files left
 * behind.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import { NodeMemoryService } from '../../adapters/node/NodeMemoryService.ts';
import { CompoundingStore } from './CompoundingStore.ts';

/**
 * Keeps the database in the host's own directory and returns the store, so that a test can write
 * to and read from the same one that the agent uses.
 */
async function start(t: TestContext) {
  const started = await startAgentHost(t);
  const store = new CompoundingStore({ filePath: join(started.directory, 'lessons.sqlite') });
  t.after(() => store.close());
  started.host.agent.setCompoundingStore(store);
  return { ...started, store };
}

test('what made runs fail is in the memory once and warns the next run', async (t) => {
  const { host, model, store, directory } = await start(t);
  const { appendMemory } = NodeMemoryService.prototype;
  const released = Promise.withResolvers<void>();
  const bothWritten = Promise.withResolvers<void>();
  let written = 0;
  t.mock.method(
    NodeMemoryService.prototype,
    'appendMemory',
    async function (this: NodeMemoryService, ...args: Parameters<typeof appendMemory>) {
      // Holds back every append until the test releases it, then counts those that finished; the
      // second one resolves `bothWritten`.
      await released.promise;
      const memory = await appendMemory.apply(this, args);
      if (++written === 2) bothWritten.resolve();
      return memory;
    },
  );

  // No run waits for the memory, so that all three have ended before the first lesson is written.
  const failure = { status: 400, error: { message: 'Duplicate tool definitions' } };
  // One rejected request for each of the sessions "a" and "b". Both teach the same lesson, which
  // is why the next prompt is expected to show it with "×2".
  model.expect([failure]).expect([failure]);
  await Promise.all(['a', 'b'].map((session) => host.gateway.dispatchTask(session, 'Hello')));
  model.expect('I know.');
  // This question holds both "npm" and "EACCES", so the run teaches the npm lesson although the
  // model answers it normally.
  await host.gateway.dispatchTask('c', 'Why does npm say EACCES?');
  const prompt = String(model.mainRequests.at(-1)?.body.messages[0]?.content);
  assert.match(prompt, /\n\n# Compounding knowledge \(auto\)\n[\s\S]*definitions ×2\] NEVER: Do not append/);
  const [run] = host.ledger.listRuns({ sessionId: 'c' });
  const lesson = store.listLessons().find(({ tags }) => tags === 'npm');
  assert.equal(lesson?.lastRunId, run!.runId);

  // Comes after the prompt was checked, which proves that the warning did not depend on the memory
  // file being written.
  released.resolve();
  await bothWritten.promise;
  const memory = readFileSync(join(directory, 'memory.md'), 'utf8');
  assert.deepEqual(
    [...memory.matchAll(/^- fingerprint: `(.*)`$/gm)].map(([, fingerprint]) => fingerprint),
    ['agent.duplicate-tool-definitions', 'npm.eacces.root-owned-cache'],
  );
});

test('a risky command waits for a probe in its own chat session', async (t) => {
  const { host, model, store, directory } = await start(t);
  const tabIdOrName = await host.openTab(directory);
  // "disk" is the tag that `Format-Volume` requires. It is recorded for the session "probed" only,
  // so "other" has to be blocked.
  store.recordProbe('probed', 'disk', 'E: is empty', 'Get-Volume', false);
  store.upsertGoal({ id: 'g', sessionId: 'probed', text: 'New disk', status: 'blocked', blockedBy: 'RAID' });
  // "command not found" comes from the shell and so proves that the command got past the gate.
  // "probed" must stay last, because the final prompt is checked for that session's goal.
  const outputs: Record<string, RegExp> = { other: /^Blocked gated mutation/, probed: /command not found/ };
  for (const [session, output] of Object.entries(outputs)) {
    model
      .expect([{ call: 'exec_command', args: { tabIdOrName, command: 'Format-Volume E' } }])
      .expect('Done.');
    await host.gateway.dispatchTask(session, 'Format the disk');
    assert.match(host.eventsOf(session, 'command_finished')[0]!.outputDelta, output);
  }
  const prompt = String(model.mainRequests.at(-1)?.body.messages[0]?.content);
  assert.ok(prompt.endsWith('\n\n# Open goals this session\n- [blocked] New disk (RAID)'));
});
