import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { COMMAND_DRAFT_FAILURE_VISIBILITY_MS, CommandDraftFlow } from './CommandDraftFlow.ts';

function runningDraft(t: TestContext) {
  for (const level of ['log', 'warn'] as const) t.mock.method(console, level, () => {});
  const answer = Promise.withResolvers<{ command: string }>();
  const pasted: string[] = [];
  const flow = new CommandDraftFlow({
    terminalId: 'a',
    generate: () => answer.promise,
    paste: (command) => pasted.push(command),
  });
  const unmount = flow.mount();
  const ended = flow.submitCommandDraft('list', 'profile');
  const answered = (command: string | Error) => {
    if (command instanceof Error) answer.reject(command);
    else answer.resolve({ command });
    return ended;
  };
  return { flow, pasted, unmount, answered };
}

test('an opening waits for the draft that runs', async (t) => {
  const { flow, pasted, answered } = runningDraft(t);
  flow.openCommandDraft();
  assert.ok(flow.isPending && !flow.isOpen);
  await answered('ls\n\tpwd');
  assert.deepEqual([pasted, flow.isPending, flow.isOpen], [['ls\n\tpwd'], false, true]);
  assert.equal(flow.unansweredPrompt, '');
});

test('a view that has gone gets nothing', async (t) => {
  const { pasted, unmount, answered } = runningDraft(t);
  unmount();
  await answered('ls');
  assert.deepEqual(pasted, []);
});

test('a failure shows for a moment, and the next opening has its words', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { flow, answered } = runningDraft(t);
  await answered(new Error('no model'));
  assert.ok(flow.hasFailed && !flow.isPending);
  t.mock.timers.tick(COMMAND_DRAFT_FAILURE_VISIBILITY_MS);
  assert.deepEqual([flow.hasFailed, flow.unansweredPrompt], [false, 'list']);
});
