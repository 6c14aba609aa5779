import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { FeedbackWaiter, MessageFeedback } from '@tovrel/shared/chat/messageFeedback.ts';
import { CommandApprovals } from './CommandApprovals.ts';

/** Holds replies as the gateway does: the first that comes, early or not, goes to one wait. */
function createFeedback() {
  const early = new Map<string, MessageFeedback>();
  const waiting = new Map<string, (reply: MessageFeedback | null) => void>();
  const waiter = (id: string, timeoutMs?: number) =>
    new Promise<MessageFeedback | null>((resolve) => {
      const ready = early.get(id);
      early.delete(id);
      if (ready || timeoutMs !== undefined) resolve(ready ?? null);
      else waiting.set(id, resolve);
    });
  const reply = (id: string, decision: string) => {
    const resolve = waiting.get(id);
    waiting.delete(id);
    if (resolve) resolve({ decision });
    else early.set(id, { decision });
  };
  return { waiter, reply };
}

test('a question that nobody answers says so, and not after a stop', async () => {
  const hooks: { waitForFeedback?: FeedbackWaiter } = {};
  const approvals = new CommandApprovals(hooks);
  const events: AgentEvent[] = [];
  const stop = new AbortController();
  const request = {
    ...{ sessionId: 's', messageId: 'm', command: 'reboot', toolName: 'run_command', signal: stop.signal },
    sendEvent: (_sessionId: string, event: AgentEvent) => void events.push(event),
  };
  hooks.waitForFeedback = async () => null;
  assert.equal(await approvals.request(request), false);
  assert.match(JSON.stringify(events.splice(0)[1]), /Nobody answered for 2 minutes, .*: reboot"/);

  const lapse = Promise.withResolvers<null>();
  hooks.waitForFeedback = () => lapse.promise;
  const stopped = assert.rejects(approvals.request(request), { message: 'AbortError' });
  stop.abort();
  await stopped;
  lapse.resolve(null);
  await new Promise(setImmediate);
  assert.doesNotMatch(JSON.stringify(events), /Nobody/);
});

test('each approval of a tool call takes only the reply to its own question', async () => {
  const hooks: { waitForFeedback?: FeedbackWaiter } = {};
  const approvals = new CommandApprovals(hooks);
  const { waiter, reply } = createFeedback();
  const asked: string[] = [];
  const approvalIds: string[] = [];
  let onAsk = Promise.withResolvers<void>();
  const request = (command: string, signal?: AbortSignal) =>
    approvals.request({
      sessionId: 's',
      messageId: 'm',
      command,
      toolName: 'collect_facts',
      signal,
      sendEvent: (_sessionId, event: AgentEvent) => {
        assert.equal(event.type, 'command_ask');
        approvalIds.push(event.approvalId);
        assert.deepEqual(event, {
          type: 'command_ask',
          approvalId: event.approvalId,
          messageId: 'm',
          command,
          toolName: 'collect_facts',
        });
        asked.push(command);
        onAsk.resolve();
      },
    });
  await assert.rejects(request('early'), { message: 'Feedback waiter is not initialized' });
  hooks.waitForFeedback = waiter;

  const first = request('first');
  const second = request('second');
  const stop = new AbortController();
  const stopped = request('stopped', stop.signal);
  assert.deepEqual(asked, ['first']);
  onAsk = Promise.withResolvers();
  reply('m', 'allow');
  reply('m', 'allow');
  assert.equal(await first, true);
  await onAsk.promise;
  assert.deepEqual(asked, ['first', 'second']);

  stop.abort();
  await assert.rejects(stopped, { message: 'AbortError' });
  // Another client, which was never told that the first question has its answer.
  reply('m', 'allow');
  reply(approvalIds[1], 'deny');
  assert.equal(await second, false);
  await assert.rejects(request('after', AbortSignal.abort()), { message: 'AbortError' });
  assert.deepEqual(asked, ['first', 'second']);

  for (const other of [{}, { type: 'SKIP_WAIT' }]) {
    hooks.waitForFeedback = async () => other;
    assert.equal(await request('unanswered'), false, 'only a clear yes allows a command');
  }
});
