import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readEndpoint } from './modelEndpoint.ts';

test('an address is taken as providers show it, with what its provider wants to know beforehand', () => {
  const cases: [address: string, baseURL: string, headers?: object][] = [
    ['', 'https://api.openai.com/v1'],
    [' https://host/v1/chat/completions/ ', 'https://host/v1'],
    ['https://host/v1/responses', 'https://host/v1'],
    [
      'https://me.openai.azure.com/openai/deployments/gpt/chat/completions?api-version=2026-01-01',
      'https://me.openai.azure.com/openai/deployments/gpt?api-version=2026-01-01',
      { 'api-key': 'key' },
    ],
  ];
  for (const [address, baseURL, headers = {}] of cases) {
    const byResponses = address.includes('responses');
    const { responses, ...endpoint } = readEndpoint('gpt', address, 'key');
    assert.deepEqual(endpoint, { baseURL, headers, fields: {}, byResponses });
  }
  const fieldsOf = (model: string) => readEndpoint(model, 'https://openrouter.ai/api/v1', 'key').fields;
  assert.deepEqual(fieldsOf('anthropic/claude-opus-4.7'), { cache_control: { type: 'ephemeral' } });
  assert.deepEqual(fieldsOf('google/gemini-3-pro'), {});
});
