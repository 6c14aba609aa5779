/*
 * Tests how a streamed model answer is put together again, first from end to end and then for
 * single helpers. One scripted endpoint serves the tests that need a model: a test queues the
 * parts of an answer, a ChatModel streams them, and read passes the chunks through raw capture,
 * reasoning extraction and merging. The tests then compare the merged response, the pieces of
 * shown text and the reasoning with what the parts must give. The endpoint has to run before the
 * first answer is queued.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import {
  type AnswerPart,
  type ScriptedModel,
  startScriptedModel,
} from '@tovrel/testing/model/scriptedModel.ts';
import { ChatModel } from '../client/chatModel.ts';
import type { ChatMessageChunk } from './ChatMessageChunk.ts';
import { describeStreamedResponseFinish, normalizeFinishReason } from './finishReasons.ts';
import { extractStreamedResponseUsage, getStreamedResponseModelName } from './responseUsage.ts';
import { StreamReasoningExtractor } from './StreamReasoningExtractor.ts';
import {
  appendStreamedModelResponseChunk,
  captureRawResponseChunk,
  isEmptyMalformedToolCallFinish,
  isEmptyUnusableModelResponse,
} from './streamedResponse.ts';

let endpoint: ScriptedModel;
before(async () => {
  endpoint = await startScriptedModel();
});
after(() => endpoint.close());

/**
 * Plays one scripted answer through the streaming helpers and returns what each step has gathered.
 * The pieces in said stay apart, so that a test can tell when a text was released and not just
 * what it says.
 */
async function read(parts: AnswerPart[]) {
  endpoint.expect(parts);
  const { apiKey, baseUrl } = endpoint;
  const model = new ChatModel({ model: 'fake-main', apiKey, baseUrl, temperature: 0 });
  const extractor = new StreamReasoningExtractor();
  const rawChunks: unknown[] = [];
  const said: string[] = [];
  let response: ChatMessageChunk | undefined;
  let skipped = 0;
  for await (const chunk of model.stream([{ type: 'human', data: { content: 'hello' } }])) {
    // This has to come first: it takes the raw record off the chunk, which would otherwise be
    // merged into additional_kwargs and make an empty chunk look as if it carried metadata.
    const rawChunk = captureRawResponseChunk(chunk, rawChunks);
    const { content } = extractor.processChunk(chunk, rawChunk);
    if (content) said.push(content);
    const appended = appendStreamedModelResponseChunk(response, chunk, rawChunk);
    response = appended.response;
    if (appended.skippedEmptyGenericChunk) skipped++;
  }
  // The extractor may still hold a text that could have become a tag; without the flush the end of
  // an answer could be lost.
  const rest = extractor.flushPendingContent();
  if (rest) said.push(rest);
  return { response, rawChunks, skipped, said, reasoning: extractor.getReasoningContent() };
}

test('chunks become one answer with its calls, finish and usage', async () => {
  const { response, rawChunks } = await read([
    'I ',
    'look.',
    { call: 'wait', args: { seconds: 5 }, id: 'a' },
    { usage: { prompt: 10, completion: 5 } },
  ]);
  assert.ok(response);
  // The id is left out of the comparison. The rest must match exactly, so a raw record left behind
  // in additional_kwargs would show here.
  const { id, ...data } = response.data;
  assert.deepEqual(data, {
    content: 'I look.',
    additional_kwargs: {},
    response_metadata: { model_name: 'fake-main', finish_reason: 'tool_calls' },
    usage_metadata: { input_tokens: 10, output_tokens: 5, total_tokens: 15 },
    tool_calls: [{ id: 'a', name: 'wait', args: { seconds: 5 }, type: 'tool_call' }],
  });
  assert.equal(extractStreamedResponseUsage(response, rawChunks)?.totalTokens, 15);
  assert.equal(getStreamedResponseModelName(response, rawChunks), 'fake-main');
});

test('empty turns are recognised for what they are', async () => {
  const cases: { name: string; parts: AnswerPart[]; expected: object }[] = [
    {
      name: 'a tool-call finish without a call',
      parts: [{ finish: 'tool_calls' }],
      expected: { malformed: true, unusable: false, finish: 'tool_calls', skipped: 0 },
    },
    {
      name: 'the same from a provider without roles',
      parts: [{ roleless: true }, { finish: 'tool_calls' }],
      expected: { malformed: true, unusable: false, finish: 'tool_calls', skipped: 0 },
    },
    {
      name: 'blank text',
      parts: [' \n', { finish: 'length' }],
      expected: { malformed: false, unusable: true, finish: 'length', skipped: 0 },
    },
    {
      name: 'a call without text',
      parts: [{ call: 'wait', args: {} }],
      expected: { malformed: false, unusable: false, finish: 'tool_calls', skipped: 0 },
    },
    {
      name: 'nothing at all',
      parts: [{ roleless: true }],
      expected: { malformed: undefined, unusable: false, finish: undefined, skipped: 2 },
    },
  ];
  for (const { name, parts, expected } of cases) {
    const { response, rawChunks, skipped } = await read(parts);
    // Without a response, malformed and finish stay undefined while unusable is false, because a
    // missing answer does not count as an empty one.
    const found = {
      malformed: response && isEmptyMalformedToolCallFinish(response, rawChunks),
      unusable: isEmptyUnusableModelResponse(response, rawChunks),
      finish: response && describeStreamedResponseFinish(response, rawChunks),
      skipped,
    };
    assert.deepEqual(found, expected, name);
  }
});

test('repeated finish reasons count once', () => {
  // Two or three repeats shrink to one lower-case word, six are left as they are, and a reason
  // that does not repeat is trimmed but keeps its case.
  const cases = [
    ['stopstop', 'stop'],
    ['Tool_CallsTool_CallsTool_Calls', 'tool_calls'],
    ['stop'.repeat(6), 'stop'.repeat(6)],
    [' Stop ', 'Stop'],
    [undefined, ''],
  ] as const;
  for (const [given, expected] of cases) assert.equal(normalizeFinishReason(given), expected);
});

test('reasoning is told from the answer wherever the provider puts it', async () => {
  const details = (...reasoning_details: object[]): AnswerPart => ({ delta: { reasoning_details } });
  // A tag may be cut by a chunk border, so "lo " is shown while the start of the tag behind it
  // waits. Once reasoning has come in a field of its own, think tags in the text are plain text.
  // Numbered details are joined by index and not by arrival: c, a, b become abc.
  const cases: { parts: AnswerPart[]; said: string[]; reasoning: string }[] = [
    {
      parts: ['Hel', 'lo <th', 'ink>plan', '</think>Answer'],
      said: ['Hel', 'lo ', 'Answer'],
      reasoning: 'plan',
    },
    {
      parts: [{ reasoning: 'r1' }, { reasoning: 'r2' }, '<think>x</think>'],
      said: ['<think>x</think>'],
      reasoning: 'r1r2',
    },
    {
      parts: [details({ index: 2, text: 'c' }, { index: 0, text: 'a' }, { text: 'b' }), 'Hi'],
      said: ['Hi'],
      reasoning: 'abc',
    },
    { parts: ['a < b', ' and c', ' < d', ' end'], said: ['a ', '< b and c ', '< d end'], reasoning: '' },
    { parts: ['< / THOUGHT >a<thinker>', '<antthinking>b', '<'], said: ['a<thinker>'], reasoning: 'b<' },
  ];
  for (const { parts, said, reasoning } of cases) {
    const found = await read(parts);
    assert.deepEqual({ said: found.said, reasoning: found.reasoning }, { said, reasoning });
  }
});

test('a long text behind a lone "<" is shown as it comes, in linear time', () => {
  const extractor = new StreamReasoningExtractor();
  const say = (content: string) =>
    extractor.processChunk({ type: 'ai', data: { content } }, undefined).content;
  let shown = say('cat <<EOF\n');
  // Looking through the whole held text again for each of these chunks would take quadratic time,
  // which this many make noticeable.
  for (let count = 0; count < 300_000; count++) {
    shown += say('some text ');
    // Nobody waits for the end of a script to see its beginning.
    if (count === 5) assert.equal(shown, `cat <<EOF\n${'some text '.repeat(6)}`);
  }
  // The first line has ten characters and 300,000 pieces of ten follow, which makes 3,000,010.
  // What is still held at the end is counted too, so nothing may be lost or doubled.
  assert.equal(shown.length + extractor.flushPendingContent().length, 3_000_010);
});
