import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import type { SubAgentBridge } from '../ToolExecutionContext.ts';
import { runSubAgents, validateSubAgentSpec } from '../utils/subAgent.ts';
import { spawnSubAgents } from './spawnSubAgents.ts';

const tasks = (...labels: string[]) => labels.map((label) => ({ label, prompt: label }));

test('without a bridge nothing is delegated, and a spec is checked first', async () => {
  const { context, records } = createToolContext(createTerminalService());
  assert.equal(
    await spawnSubAgents({ tasks: tasks('a') }, context),
    'Sub-agent delegation is not available in this runtime (no agent service bridge).',
  );
  assert.deepEqual(
    records.events.map(({ type }) => type),
    ['sub_tool_started', 'sub_tool_delta', 'sub_tool_finished'],
  );
  assert.equal(
    await spawnSubAgents({ tasks: [...tasks('a'), { label: 'b', prompt: ' ' }] }, context),
    'Invalid sub-agent spec: task 2 needs a non-empty prompt',
  );
});

test('each child has its own outcome', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const answers: Record<string, () => Promise<unknown>> = {
    text: async () => 'x'.repeat(1000),
    record: async () => ({ output: 'fine' }),
    failing: async () => {
      throw new Error('no route');
    },
    endless: () => new Promise(() => {}),
  };
  const agentService: SubAgentBridge = {
    createSession: async () => ({ sessionId: 'child' }),
    startTask: ({ userInput }) => answers[userInput]!(),
  };
  const { context } = createToolContext(createTerminalService(), { agentService });
  const summary = spawnSubAgents(
    { tasks: tasks(...Object.keys(answers)), maxConcurrent: 4, timeoutMs: 1000 },
    context,
  );
  await new Promise(setImmediate);
  now = 1000;
  t.mock.timers.tick(1000);
  assert.equal(
    await summary,
    [
      'Sub-agent fan-out: 2/4 succeeded.',
      `✓ text: ${'x'.repeat(400)}`,
      '✓ record: fine',
      '✗ failing: no route',
      '⏱ endless: timed out (after 1s)',
      '2 task(s) failed — consider retrying those individually.',
    ].join('\n\n'),
  );
});

test('a batch starts when the one before it has ended', async () => {
  const running = new Map<string, () => void>();
  const fanOut = runSubAgents({ tasks: tasks('a', 'b', 'c', 'd', 'e'), maxConcurrent: 2 }, ({ label }) => {
    return new Promise((resolve) => {
      running.set(label, () => {
        running.delete(label);
        resolve(label);
      });
    });
  });
  for (const batch of ['ab', 'cd', 'e']) {
    for (const label of batch) {
      assert.equal([...running.keys()].join(''), batch.slice(batch.indexOf(label)));
      running.get(label)!();
      await new Promise(setImmediate);
    }
  }
  const { ok, results } = await fanOut;
  assert.deepEqual([ok, results.map(({ output }) => output).join('')], [true, 'abcde']);
});

test('the first rule that a spec breaks is named', () => {
  const cases: [spec: unknown, error: string][] = [
    ['text', 'spec must be an object'],
    [{ tasks: [] }, 'tasks must be a non-empty array'],
    [{ tasks: tasks(...'abcdefghijklmnopqrstu') }, 'too many tasks (21); max 20 per fan-out'],
    [{ tasks: [1] }, 'task 1 must be an object'],
    [{ tasks: [{ prompt: 'a', label: 1 }] }, 'task 1 label must be a string'],
    [{ tasks: tasks('a'), maxConcurrent: 0 }, 'maxConcurrent must be >= 1'],
    [{ tasks: tasks('a'), timeoutMs: Number.NaN }, 'timeoutMs must be >= 1000'],
  ];
  for (const [spec, error] of cases) assert.deepEqual(validateSubAgentSpec(spec), { ok: false, error });
});
