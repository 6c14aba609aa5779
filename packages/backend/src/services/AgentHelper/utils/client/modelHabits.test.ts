import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startModelEngine } from '@tovrel/testing/model/modelEngine.ts';
import { buildToolsForModel } from '../../modelTools.ts';
import { withOneTypeEach } from '../oneTypeEach.ts';
import type { ModelRequest } from './ModelRequest.ts';
import { ModelRequestError } from './ModelRequestError.ts';
import { ModelHabits } from './modelHabits.ts';

const call = (id: string) => ({ id, type: 'function' as const, function: { name: 'wait', arguments: '{}' } });
const REQUEST: ModelRequest = {
  model: 'any',
  messages: [
    { role: 'system', content: 'Rules' },
    { role: 'user', content: 'Look' },
    { role: 'assistant', content: null, tool_calls: [call('call_1'), call('call_2')] },
    { role: 'tool', tool_call_id: 'call_1', content: 'one' },
    { role: 'tool', tool_call_id: 'call_2', content: 'two' },
    { role: 'assistant', content: 'Noted.' },
    { role: 'user', content: 'Go on' },
  ],
  tools: buildToolsForModel({ image: true }).map(({ function: tool }) => ({
    type: 'function',
    function: { ...tool, parameters: withOneTypeEach(tool.parameters!) },
  })),
};

/** Some that are hard to please, and how often they refuse. */
const TEMPLATES: Record<string, number> = {
  'ByteDance-Seed-OSS': 0,
  'NousResearch-Hermes-3-Llama-3.1-8B-tool_use': 0,
  'mistralai-Mistral-Nemo-Instruct-2407': 1,
  'meta-llama-Llama-3.3-70B-Instruct': 1,
};

test('a real chat template is asked as it wants, after one refusal at most', {
  skip: lacks('model-engine'),
}, async (t) => {
  const askUntilAccepted = async (template: string, refusals: number) => {
    const address = new URL('/apply-template', await startModelEngine(t, template));
    const habits = new ModelHabits();
    for (let count = 0; ; count++) {
      const followed = habits.known;
      const response = await fetch(address, { method: 'POST', body: JSON.stringify(habits.apply(REQUEST)) });
      if (response.ok) return assert.equal(count, refusals, template);
      const message = await response.text();
      const refusal = new ModelRequestError(message, { status: response.status });
      assert.ok(habits.learn(refusal, followed), `${template}: ${message}`);
    }
  };
  await Promise.all(
    Object.entries(TEMPLATES).map(([template, refusals]) => askUntilAccepted(template, refusals)),
  );
});
