/*
 * Feeds withOneTypeEach pairs of a property schema as written and as it must come back, and
 * compares the whole result. Each written schema sits below an object root, so it is reached by
 * recursion and can use the root's definitions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withOneTypeEach } from './oneTypeEach.ts';

test('each part of a schema names one type, whatever an MCP server has written', () => {
  const text = { type: 'string' };
  const cases: [written: unknown, offered: object][] = [
    [{ type: ['string', 'null'] }, text],
    [{ description: 'Anything' }, { description: 'Anything', type: 'string' }],
    [true, text],
    [{ enum: [1, 2] }, { enum: [1, 2], type: 'number' }],
    [
      { anyOf: [{ type: 'integer' }, { type: 'null' }], title: 'Port' },
      { type: 'integer', title: 'Port' },
    ],
    [{ oneOf: [text, { type: 'integer' }] }, { oneOf: [text, { type: 'integer' }], type: 'string' }],
    [{ type: 'array' }, { type: 'array', items: text }],
    [{ items: { properties: {} } }, { type: 'array', items: { type: 'object', properties: {} } }],
    [
      { type: 'object', additionalProperties: {} },
      { type: 'object', additionalProperties: {} },
    ],
    [{ $ref: '#/$defs/Tree' }, { $ref: '#/$defs/Tree', type: 'object' }],
  ];
  // Tree refers to itself, so a search that followed such references without end would never
  // return. Its parts already name their types, which is why the same object can be expected back
  // unchanged.
  const $defs = { Tree: { type: 'object', properties: { child: { type: 'object', $ref: '#/$defs/Tree' } } } };
  for (const [written, offered] of cases) {
    assert.deepEqual(withOneTypeEach({ type: 'object', properties: { written }, $defs }), {
      type: 'object',
      properties: { written: offered },
      $defs,
    });
  }
});
