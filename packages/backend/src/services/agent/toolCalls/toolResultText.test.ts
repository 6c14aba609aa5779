import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stringifyToolResult } from './toolResultText.ts';

test('a result reaches the model as text, without secrets and of bounded length', () => {
  assert.equal(stringifyToolResult({ a: [1] }), '{"a":[1]}');
  assert.equal(stringifyToolResult(undefined), '');
  assert.equal(stringifyToolResult('x'.repeat(40_000)).length, 32_768);
  // The cut falls into the key, which would no longer be recognised behind it.
  const key = `-----BEGIN PRIVATE KEY-----\n${'k'.repeat(5000)}\n-----END PRIVATE KEY-----`;
  const text = stringifyToolResult('x'.repeat(19_000) + key + 'x'.repeat(19_000));
  assert.doesNotMatch(text, /kkk/);
});
