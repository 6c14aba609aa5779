import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { ModelCapabilityRecord } from '@tovrel/shared/settings/settings.ts';
import { dedupeToolsByName, getEnabledBuiltInTools } from '../boundTools.ts';
import { buildActionModelHistory } from '../messages/actionModelHistory.ts';
import { parseStrictJsonObject } from '../messages/messageText.ts';
import { computeReadFileSupport, resolveRequestParams } from './modelConfig.ts';

test('extra request fields: the entry wins, the runtime keeps its own', () => {
  const entry = { temperature: 1, model: 'other', tools: [], top_p: 0.5, seed: null, '': 1 };
  const profile = { top_p: 0.9, reasoning: { effort: 'low' }, n: 2 };
  assert.deepEqual(resolveRequestParams({ requestParams: entry }, { requestParams: profile }), {
    temperature: 1,
    top_p: 0.5,
    reasoning: { effort: 'low' },
  });
});

test('only a model that was probed without images switches them off', () => {
  const probed = (imageInputs: boolean) => ({ imageInputs }) as ModelCapabilityRecord;
  assert.deepEqual(computeReadFileSupport(undefined, null), { image: true });
  assert.deepEqual(computeReadFileSupport(probed(true), undefined), { image: true });
  assert.deepEqual(computeReadFileSupport(probed(true), probed(false)), { image: false });
});

test('one switch covers the file tools, and the first tool of a name wins', () => {
  const tools = ['write_file', 'edit_file', 'wait', ''].map((name) => ({ function: { name } }));
  assert.deepEqual(getEnabledBuiltInTools(tools, { create_or_edit: false }), [
    { function: { name: 'wait' } },
  ]);
  const [builtIn, plugin] = [{ function: { name: 'wait' } }, { name: 'wait' }];
  assert.deepEqual(dedupeToolsByName([builtIn, plugin, { name: '' }]), [builtIn]);
});

test('the object in an answer is found between prose', () => {
  const cases: [string, unknown][] = [
    ['Sure: {"a":{"b":1}} Done.', { a: { b: 1 } }],
    ['[1]', [1]],
    ['[{"a":1},{"a":2}]', [{ a: 1 }, { a: 2 }]],
  ];
  for (const [text, expected] of cases) assert.deepEqual(parseStrictJsonObject(text), expected);
  assert.throws(() => parseStrictJsonObject('No {braces} here'), SyntaxError);
  assert.throws(() => parseStrictJsonObject(undefined), SyntaxError);
});

test('the action model sees the last requests and the end of what followed', () => {
  const human = (content: string): ChatMessage => ({ type: 'human', data: { content } });
  const requests = [1, 2, 3, 4].map((number) => human(`USER_REQUEST_IS:\n${number}`));
  const details = Array.from({ length: 25 }, (_, index): ChatMessage => human(`step ${index}`));
  const texts = (messages: ChatMessage[]) => messages.map((message) => message.data.content);

  const history = buildActionModelHistory([...requests, ...details]);
  assert.deepEqual(texts(history), [
    ...texts(requests.slice(1)),
    '... (some execution details omitted) ...',
    ...texts(details.slice(15)),
  ]);
  assert.deepEqual(buildActionModelHistory(details), []);
});
