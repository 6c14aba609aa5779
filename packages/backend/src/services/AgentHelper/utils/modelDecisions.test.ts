/*
 * Runs decisions against a scripted model endpoint, so the requests that really go out can be
 * inspected. The tests share that endpoint: each one scripts the next answers with decide and then
 * reads the requests it recorded. They cover the way of asking, the reading of answers, which
 * failures are asked again, and the tracing.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, mock, test } from 'node:test';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { Pause, type ScriptedModel, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import {
  COMPACTION_SUMMARY_SCHEMA,
  TASK_COMPLETION_DECISION_SCHEMA,
  WRITE_STDIN_POLICY_DECISION_SCHEMA,
} from '../prompts/decisionPrompts.ts';
import { ChatModel } from './client/chatModel.ts';
import {
  type DecisionModels,
  getActionModelPolicyDecision,
  getCompactionModelDecision,
  getThinkingModelDecision,
} from './modelDecisions.ts';

const MESSAGES: ChatMessage[] = [{ type: 'human', data: { content: 'May this be typed?' } }];

let endpoint: ScriptedModel;
before(async () => {
  endpoint = await startScriptedModel();
  mock.method(console, 'warn', () => {});
  mock.method(console, 'log', () => {});
});
after(() => {
  mock.restoreAll();
  return endpoint.close();
});
// Tests overwrite this answer, so it is set anew before each of them.
beforeEach(() => {
  endpoint.decide('write_stdin', { decision: 'allow', reason: 'ok' });
});

/**
 * Binds no thinking or compaction model, so those decisions fall back to the one named global. All
 * support flags start as false, and a test switches on just the ones it is about.
 */
function bind(supports: Partial<DecisionModels> = {}): DecisionModels {
  const { apiKey, baseUrl } = endpoint;
  const client = (model: string) => new ChatModel({ model, apiKey, baseUrl, temperature: 0 });
  return {
    model: client('global'),
    actionModel: client('action'),
    actionModelSupportsStructuredOutput: false,
    actionModelSupportsObjectToolChoice: false,
    thinkingModelSupportsStructuredOutput: false,
    thinkingModelSupportsObjectToolChoice: false,
    compactionModelSupportsStructuredOutput: false,
    compactionModelSupportsObjectToolChoice: false,
    ...supports,
  };
}

const askAction = (models: DecisionModels, signal?: AbortSignal) =>
  getActionModelPolicyDecision(models, MESSAGES, WRITE_STDIN_POLICY_DECISION_SCHEMA, signal, 'write_stdin');

test('the flags alone choose how a model is asked', async () => {
  const structured = { actionModelSupportsStructuredOutput: true };
  const toolChoice = { actionModelSupportsObjectToolChoice: true };
  // With no flag the tool is merely offered and the answer streamed; object tool choice forces the
  // named function; structured output wins when both are set.
  const cases = [
    { supports: {}, expected: { stream: true, format: undefined, choice: undefined } },
    { supports: toolChoice, expected: { stream: false, format: undefined, choice: 'decision_write_stdin' } },
    {
      supports: { ...structured, ...toolChoice },
      expected: { stream: false, format: 'json_schema', choice: undefined },
    },
  ];
  for (const { supports, expected } of cases) {
    assert.deepEqual(await askAction(bind(supports)), { decision: 'allow', reason: 'ok' });
    const { model, stream, response_format, tool_choice } = endpoint.requests.at(-1)!.body;
    // A forced function arrives as an object, while an absent choice stays undefined.
    const choice = typeof tool_choice === 'object' ? tool_choice.function.name : tool_choice;
    assert.deepEqual({ stream, format: response_format?.type, choice }, expected);
    assert.equal(model, 'action');
  }
});

test('a plain tool call is read with tolerance, a missing one fails at once', async () => {
  // The arguments hold prose around the JSON and the call has another name than the offered tool,
  // yet the decision is accepted.
  const args = 'I think {"decision":"block","reason":"typed out"} fits.';
  endpoint.decide('write_stdin', [{ call: 'another_name', args }]);
  assert.equal((await askAction(bind())).decision, 'block');

  // The answer talks of a timeout, but that must not make the failure look like a transient one.
  endpoint.decide('write_stdin', ['Allowed, but the request timed out.']);
  const asked = endpoint.requests.length;
  await assert.rejects(askAction(bind()), { message: 'No tool call was returned for write_stdin' });
  endpoint.decide('write_stdin', { decision: 'timeout' });
  await assert.rejects(askAction(bind()), { name: 'ZodError' });
  // Two questions made exactly two requests: neither the missing call nor the value outside the
  // schema was asked again.
  assert.equal(endpoint.requests.length, asked + 2);
});

test('a transient failure is asked again', async () => {
  // Holds the first request open so that the script can be changed before its 503 goes out.
  // Waiting for the pause to be reached matters: changing the script earlier would give the first
  // request the good answer.
  const pause = new Pause();
  endpoint.decide('write_stdin', [pause, { status: 503, error: { message: 'busy' } }]);
  const answer = askAction(bind());
  await pause.reached;
  endpoint.decide('write_stdin', { decision: 'allow', reason: 'at last' });
  pause.release();
  assert.equal((await answer).reason, 'at last');
});

test('thinking decisions are traced with their outcome, whoever listens', async () => {
  const traced: unknown[] = [];
  const trace = {
    record: (call: object, { error }: { error?: string }) => {
      traced.push({ ...call, error });
      // Throws only after noting the call, so the test sees both the record and that the decision
      // survives a failing recorder.
      throw new Error('the trace is broken');
    },
  };
  // A function rather than a promise, since it is asked once for the success and once for the
  // failure.
  const ask = () =>
    getThinkingModelDecision(
      bind(),
      MESSAGES,
      TASK_COMPLETION_DECISION_SCHEMA,
      undefined,
      'task_completion_guard',
      { trace, sessionId: 's', runId: 'r' },
    );
  assert.equal((await ask()).is_fully_completed, true);
  endpoint.decide('task_completion_guard', [{ status: 401, error: { message: 'no' } }]);
  await assert.rejects(ask(), { status: 401 });
  // The model is the fallback, as no thinking model is bound. The duration is left out of the
  // comparison because it differs from run to run.
  const call = { sessionId: 's', runId: 'r', operation: 'audit.task_completion_guard', model: 'global' };
  assert.deepEqual(traced, [
    { ...call, error: undefined },
    { ...call, error: '401 no' },
  ]);

  // Goes through the fallback model as well, and without tracing.
  const summary = await getCompactionModelDecision(
    bind(),
    MESSAGES,
    COMPACTION_SUMMARY_SCHEMA,
    undefined,
    'history_compaction',
  );
  assert.deepEqual(summary, { summary: 'SUM' });
});
