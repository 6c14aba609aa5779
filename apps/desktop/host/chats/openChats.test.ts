/*
 * Checks how open chats and their prompt queues work together, with a mock in place of the task
 * runner and a temporary directory as storage. The tests play the gateway: they feed a queue the
 * updates that a task has begun (SESSION_PROFILE_LOCKED) or ended (SESSION_READY), then compare
 * what was sent with what is left. The last test opens the same directory again to see what
 * outlives a start.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { OpenChats } from './OpenChats.ts';
import { PromptQueues } from './PromptQueues.ts';

// Nothing here advances the mocked clock, so callbacks of setTimeout do not run. setImmediate is
// left real, because tell waits on it.
mock.timers.enable({ apis: ['setTimeout'] });

const NO_WINDOWS = { windows: () => [], broadcast() {} };
const CHAT = 'chat';

/**
 * Passing the directory of an earlier call stands for a second start of the host on the same data.
 */
function openQueue(t: TestContext, directory = temporaryDirectory(t)) {
  const chats = new OpenChats(NO_WINDOWS, directory);
  const sent: string[] = [];
  const startTask = t.mock.fn(async (_sessionId: string, input: UserInputPayload) => {
    sent.push(typeof input === 'string' ? input : input.text);
  });
  const queues = new PromptQueues(chats, (...task) => startTask(...task));
  const add = (content: string) => queues.add(CHAT, { id: content, content, createdAt: 1 });
  const tell = (type: 'SESSION_PROFILE_LOCKED' | 'SESSION_READY') => {
    queues.follow({ type, sessionId: CHAT, lockedProfileId: null } as UiUpdateAction);
    // Gives pending promise callbacks a turn, so that a prompt sent in answer to the update is in
    // the list before the test looks.
    return setImmediate();
  };
  const left = () => {
    const { prompts, isRunning } = chats.get(CHAT).queue;
    return [prompts.map(({ id }) => id), isRunning];
  };
  return { directory, chats, queues, sent, startTask, add, tell, left };
}

test('a running queue sends one prompt a task, until something stops it', async (t) => {
  t.mock.method(console, 'error', () => {});
  const error = { id: 'e', role: 'system', type: 'error', content: '', timestamp: 1 } as const;
  // Each case stops the queue while the second task is under way. The last one only makes the next
  // start fail, so there the queue stops on its own attempt to send the third prompt.
  const stops: Record<string, (queue: ReturnType<typeof openQueue>) => unknown> = {
    'the stop control': ({ queues }) => queues.stop(CHAT),
    'queue mode off': ({ queues }) => queues.setMode(CHAT, false),
    'an error': ({ queues }) => queues.follow({ type: 'ADD_MESSAGE', sessionId: CHAT, message: error }),
    'a task that does not start': ({ startTask }) =>
      startTask.mock.mockImplementation(() => Promise.reject(new Error('closing'))),
  };
  for (const [name, stop] of Object.entries(stops)) {
    await t.test(name, async (t) => {
      const queue = openQueue(t);
      const { queues, sent, add, tell, left } = queue;
      queues.setMode(CHAT, true);
      for (const text of ['one', 'three', 'two', 'four']) add(text);
      // Turns one, three, two, four into one, two, three, four: the index counts in the list as it
      // stands after the move.
      queues.move(CHAT, 'three', 2);
      queues.start(CHAT);
      await tell('SESSION_PROFILE_LOCKED');
      assert.deepEqual(sent, ['one']);
      await tell('SESSION_READY');
      await tell('SESSION_PROFILE_LOCKED');
      await stop(queue);
      // Without the stop this end of a task would send 'three'. Instead it stays in the queue,
      // even where its start was tried and rejected.
      await tell('SESSION_READY');
      assert.deepEqual(
        [sent, left()],
        [
          ['one', 'two'],
          [['three', 'four'], false],
        ],
      );
    });
  }
});

test('a queue that is switched on during a task goes on when that ends, and a prompt is sent or taken, never both', async (t) => {
  const { queues, sent, add, tell, left } = openQueue(t);
  await tell('SESSION_PROFILE_LOCKED');
  queues.setMode(CHAT, true);
  add('one');
  add('two');
  await tell('SESSION_READY');
  // 'one' went out when the task ended, so it can no longer be taken. 'two' was still waiting, and
  // taking it leaves nothing for the next end of a task.
  assert.deepEqual([queues.take(CHAT, 'one'), queues.take(CHAT, 'two')], [false, true]);
  await tell('SESSION_READY');
  assert.deepEqual([sent, left()], [['one'], [[], false]]);
});

test('after a start every open chat has what was written into it, and no queue runs by itself', async (t) => {
  t.mock.method(console, 'error', () => {});
  const { directory, chats, queues, add } = openQueue(t);
  const draft = { text: 'And then', images: [{ attachmentId: 'img' }] };
  chats.change(CHAT, { draft });
  queues.setMode(CHAT, true);
  add('next');
  // Sends 'next' at once, which is why only 'last', added afterwards, is found again, in a queue
  // that does not run.
  queues.start(CHAT);
  add('last');
  chats.change('empty', {});
  chats.change('closed', { draft });
  chats.close('closed');
  await chats.save();
  const again = openQueue(t, directory);
  assert.deepEqual(Object.keys(again.chats.list()), [CHAT, 'empty']);
  assert.deepEqual([again.chats.get(CHAT).draft, again.left()], [draft, [['last'], false]]);

  // JSON that breaks off is read as no open chats instead of failing the start.
  writeFileSync(join(directory, 'open-chats.json'), '{"chat": ');
  assert.deepEqual(openQueue(t, directory).chats.list(), {});
});
