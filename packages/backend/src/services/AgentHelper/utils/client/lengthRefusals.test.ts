import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isTooLong, readTokenLimit } from './lengthRefusals.ts';

test('a refusal for length is known, with the limit that it names', () => {
  const cases: [message: string, limit: number | undefined][] = [
    ["This model's maximum context length is 8192 tokens. However, you requested 9000 tokens", 8192],
    ["This model's maximum prompt length is 131072 but the request contains 537812 tokens.", 131_072],
    ['prompt is too long: 209,000 tokens > 200,000 maximum', 200_000],
    ['input length and `max_tokens` exceed context limit: 190000 + 20000 > 200000', 200_000],
    ['Your request exceeded model token limit: 262144 (requested: 270000)', 262_144],
    ['request (14290 tokens) exceeds the available context size (8192 tokens), try increasing it', 8192],
    ['The input token count (131000) exceeds the maximum number of tokens allowed (120000).', 120_000],
    ['Range of input length should be [1, 30720]', 30_720],
    ['The input must have less than 32768 tokens', 32_768],
    ['Request body too large for this model. Max size: 8000 tokens.', 8000],
    ['429 Request too large on tokens per min (TPM): Limit 30000, Requested 42000.', 30_000],
    ['`inputs` tokens + `max_new_tokens` must be <= 4096. Given: 5000 `inputs` tokens', 4096],
    ['The decoder prompt (length 9000) is longer than the maximum model length of 8192.', 8192],
    ["Input length (9000) exceeds the model's maximum context length (8192).", 8192],
    ['The prompt is too long: 250000, model maximum context length: 131072', 131_072],
    ['Input tokens exceed the configured limit of 272000 tokens. Please reduce the length.', 272_000],
    ['the context overflows: the model is loaded with context length of only 4096 tokens', 4096],
    ['total tokens of image and text exceed max message tokens', undefined],
    ['Prompt exceeds max length', undefined],
    ['This model has a maximum context length of 10 tokens', undefined],
  ];
  for (const [message, limit] of cases) {
    assert.ok(isTooLong(new Error(message)), message);
    assert.equal(readTokenLimit(new Error(message)), limit, message);
  }
  for (const message of ['429 Too many tokens, please wait', '400 max_tokens must be less than 4096']) {
    assert.ok(!isTooLong(new Error(message)), message);
  }
});
