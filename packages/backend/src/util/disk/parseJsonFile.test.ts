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

test('a complaint names its place, also where the parser does not', () => {
  for (const [text, place] of [
    ['{\n  "denylist": ["rm *",],\n  "asklist": []\n}', 'position 24 (line 2 column 23)'],
    ['{"a": tru}', 'position 9 (line 1 column 10)'],
    ['?', 'position 0 (line 1 column 1)'],
    ['{"a": 1,}', 'position 8 (line 1 column 9)'],
  ] as const) {
    assert.throws(() => parseJsonFile(text), { message: new RegExp(`${RegExp.escape(place)}$`) }, text);
  }
});
