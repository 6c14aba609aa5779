/*
 * Sends sound and faulty conversations to a scripted endpoint and checks both effects of a fault:
 * the status that the client gets, and the error with which `close` fails the test. Each case has
 * an endpoint of its own, since one collects its problems until it is closed. Small helpers build
 * the messages, so that a case shows little more than their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RequestMessage } from './modelRequestRules.ts';
import { startScriptedModel } from './scriptedModel.ts';

const call = (id: string, name = 'wait'): RequestMessage => ({
  role: 'assistant',
  content: null,
  tool_calls: [{ id, type: 'function', function: { name, arguments: '{}' } }],
});
const result = (id: string): RequestMessage => ({ role: 'tool', tool_call_id: id, content: 'ok' });
const user: RequestMessage = { role: 'user', content: 'hello' };

test('refuses what real providers refuse, and fails the test for it', async () => {
  const wait = { type: 'function', function: { name: 'wait' } };
  // A case without `fault` must be answered with 200 and close quietly; otherwise the pattern has
  // to match the error of `close`.
  const cases: { request: object; fault?: RegExp }[] = [
    { request: { messages: [user, call('a'), result('a')] } },
    { request: { messages: [user, call('a'), result('a'), user] }, fault: /'user' after role 'tool'$/ },
    { request: { messages: [user, user] }, fault: /'user' after role 'user'$/ },
    { request: { messages: [call('a'), user] }, fault: /expected results.* a$/ },
    { request: { messages: [call('a'), user, result('a')] }, fault: /expected results.* a$/ },
    { request: { messages: [user, call('a')] }, fault: /no result follows.* a$/ },
    { request: { messages: [user, result('b')] }, fault: /answers no preceding call \(b\)/ },
    { request: { messages: [user, call('a', 'a.b'), result('a')] }, fault: /the name a\.b$/ },
    { request: { messages: [user], tools: [wait, wait] }, fault: /wait is used twice/ },
    { request: { messages: [user], model: 'unscripted' }, fault: /unexpected request to unscripted/ },
  ];
  for (const { request, fault } of cases) {
    const model = await startScriptedModel();
    // The scope keeps this answer from the request to `unscripted`, which thus finds none. An
    // answer left over does not make `close` fail.
    model.expect('hi', { model: 'fake-main' });
    const response = await fetch(`${model.baseUrl}/chat/completions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${model.apiKey}` },
      body: JSON.stringify({ model: 'fake-main', ...request }),
    });
    await response.text();
    assert.equal(response.status, fault ? 400 : 200);
    if (fault) await assert.rejects(model.close(), fault);
    else await model.close();
  }
});
