import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseJsonFile } from './parseJsonFile.ts';

test('a complaint about a file repeats nothing of what stands in it', () => {
  for (const text of [
    'hunter2secret',
    '{"password": hunter2secret}',
    '{"password": "x",, hunter2secret: 1, "more": "text so that the parser cuts"}',
    '{"password": "hunter2secret\n"}',
    '{"password": "hunter2secret" "user": 1}',
    '{"password": "hunter2secret',
  ]) {
    assert.throws(
      () => parseJsonFile(text),
      (error: Error) => error instanceof SyntaxError && !/hunter|secret/.test(error.message),
      text,
    );
  }
});
