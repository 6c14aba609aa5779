/*
 * Runs tryCompactHistory against a scripted model endpoint, with real history services over a
 * temporary SQLite file. Conversations are built with fixed ids, so that positions and boundary
 * events can be checked by name. The fallback tests also record the conversation in the chat view,
 * because exports are cut from there, and then read the files that were written. What is checked
 * is the returned list, the view a model would get of it, the published events and the exports.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { type ChatMessage, getMessageId, MESSAGE_ID_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { Pause, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { USER_INPUT_TAG } from '../../AgentHelper/messageTags.ts';
import { ChatModel } from '../../AgentHelper/utils/client/chatModel.ts';
import { buildDynamicRequestHistory } from '../../AgentHelper/utils/messages/requestHistory.ts';
import { ChatHistoryService } from '../../history/ChatHistoryService.ts';
import { HistorySqliteStore } from '../../history/HistorySqliteStore.ts';
import { UIHistoryService } from '../../history/UIHistoryService.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { tryCompactHistory } from './historyCompaction.ts';

/**
 * The id sits in additional_kwargs, where getMessageId finds it; the summary code matches history
 * and chat view by it.
 */
const message = (type: string, id: string, content: string): ChatMessage => ({
  type,
  data: { content, additional_kwargs: { [MESSAGE_ID_KEY]: id } },
});

/** Requests and answers in turns, behind the system prompt. */
function converse(rounds: number): ChatMessage[] {
  // With the prompt at index 0, round n has its request at 2n - 1 and its answer at 2n. The tests
  // below count on this.
  const turns = Array.from({ length: rounds }, (_, index) => [
    message('human', `ask-${index + 1}`, `${USER_INPUT_TAG}question ${index + 1}`),
    message('ai', `answer-${index + 1}`, `reply ${index + 1}`),
  ]);
  return [message('system', 'prompt', 'You are the agent.'), ...turns.flat()];
}

async function startRun(t: TestContext) {
  // Keeps the expected log lines and warnings of the compaction out of the test output.
  t.mock.method(console, 'log', () => {});
  t.mock.method(console, 'warn', () => {});
  const endpoint = await startScriptedModel();
  t.after(() => endpoint.close());
  const directory = temporaryDirectory(t);
  const store = new HistorySqliteStore({ filePath: join(directory, 'history.sqlite') });
  t.after(() => store.close());
  const uiHistoryService = new UIHistoryService({ store });
  t.after(() => uiHistoryService.dispose());

  const { apiKey, baseUrl } = endpoint;
  const controller = new AbortController();
  const events: AgentEvent[] = [];
  // Holds just the parts of a run that these tests need. The cast hides missing fields from the
  // type checker, so when compaction begins to read another one, it has to be added here by hand.
  const run = {
    sessionId: 'chat',
    signal: controller.signal,
    publish: (event: AgentEvent) => events.push(event),
    binding: {
      compactionModel: new ChatModel({ model: 'small', apiKey, baseUrl, temperature: 0 }),
      readFileSupport: { image: true },
    },
    runtime: {
      services: {
        chatHistoryService: new ChatHistoryService({ store }),
        uiHistoryService,
        terminalService: { getDisplayTerminals: () => [] },
      },
    },
  } as unknown as AgentRun;
  // Has to match the directory name that getFallbackCompactionHistoryExportService joins to the
  // directory of the history.
  const exportsDirectory = join(directory, 'fallback-compaction-history');
  return { run, endpoint, controller, events, uiHistoryService, exportsDirectory };
}

test('a summary hides what stands before the last two rounds, once for each place', async (t) => {
  // Two rounds are both protected, so nothing stands before them. The attempt ends before the
  // banner opens, hence no events.
  const { run, endpoint, events } = await startRun(t);
  const two = converse(2);
  assert.deepEqual(await tryCompactHistory(run, two), { changed: false, messages: two });
  assert.equal(events.length, 0);

  // Four rounds put ask-3 at index 5, which is where the two protected rounds begin and the
  // summary goes.
  const history = converse(4);
  const { changed, messages } = await tryCompactHistory(run, history);
  assert.ok(changed);
  // Compares by identity: the one entry that was not in the given list is the summary.
  const [summary] = messages.filter((entry) => !history.includes(entry));
  assert.deepEqual(messages, history.toSpliced(5, 0, summary!));
  // The exact text also shows that with protected rounds no request is quoted, and that there was
  // no system info to repeat here.
  assert.equal(summary!.data.content, 'WHAT_HAVE_DONE_IN_THE_PAST:\nSUM');
  // The list still holds the first two rounds, but a model sees the prompt, the summary and what
  // follows it.
  const view = buildDynamicRequestHistory(messages);
  assert.deepEqual(view.map(getMessageId), [
    'prompt',
    getMessageId(summary!),
    'ask-3',
    'answer-3',
    'ask-4',
    'answer-4',
  ]);
  // The model is asked about the older part alone: reply 2 is its last message, question 3 is
  // already protected.
  const asked = JSON.stringify(endpoint.requests.map(({ body }) => body.messages));
  assert.ok(asked.includes('reply 2') && !asked.includes('question 3'));

  // The boundary is published while the banner is still open, as the closing event comes from a
  // finally block.
  const [opened, boundary, closed] = events;
  assert.deepEqual(
    [opened?.type, boundary?.type, closed?.type],
    ['sub_tool_started', 'compaction_boundary', 'sub_tool_finished'],
  );
  assert.ok(boundary?.type === 'compaction_boundary');
  assert.equal(boundary.boundaryTargetMessageId, 'ask-3');
  assert.equal(boundary.boundaryPreviousMessageId, 'answer-2');
  assert.equal(boundary.summaryMessageId, getMessageId(summary!));

  // The summary now stands at index 5 and ask-3 at 6, so the place counts as compacted and no
  // further event is published.
  assert.deepEqual(await tryCompactHistory(run, messages), { changed: false, messages });
  assert.equal(events.length, 3);
});

/** Puts a conversation into the chat view as well. */
function show(uiHistoryService: UIHistoryService, messages: readonly ChatMessage[]): void {
  // Uses the ids of the history, which the export needs to find its anchor. The system prompt
  // matches neither branch and is not shown.
  for (const { type, data } of messages) {
    const messageId = String(data.additional_kwargs?.[MESSAGE_ID_KEY]);
    const content = String(data.content).replace(USER_INPUT_TAG, '');
    if (type === 'human') {
      const event = { type: 'user_input', messageId, content, inputKind: 'normal' } as const;
      uiHistoryService.recordEvent('chat', event);
    } else if (type === 'ai') uiHistoryService.recordEvent('chat', { type: 'say', messageId, content });
  }
}

test('without a model the summary is a digest that names an export of the older history', async (t) => {
  const { run, endpoint, uiHistoryService, exportsDirectory } = await startRun(t);
  endpoint.decide('history_compaction', [{ status: 400, error: { message: 'context_length exceeded' } }]);
  show(uiHistoryService, converse(3));
  // Of three rounds the last two are protected, so the summary lands before ask-2, at index 3.
  const { messages } = await tryCompactHistory(run, converse(3));
  const { content, additional_kwargs: marks } = messages[3]!.data;
  assert.equal(marks?.fallback_compaction, true);
  // Three messages stand before the tail (prompt, request, answer), and the request is the second
  // of them.
  assert.match(String(content), /\[2\/3 human\]\nUSER_REQUEST_IS:\nquestion 1\n/);
  assert.match(String(content), /Compaction model failure reason: .*context_length exceeded/);
  const [file] = readdirSync(exportsDirectory);
  assert.ok(String(content).includes(`Markdown Export Path: ${join(exportsDirectory, file!)}\n`));
  const markdown = readFileSync(join(exportsDirectory, file!), 'utf8');
  // The export ends right before the anchor ask-2.
  assert.ok(markdown.includes('reply 1') && !markdown.includes('question 2'));

  // The digest quotes a request, and still the summary is no round of its own.
  const later = [...messages, ...converse(1).slice(1)];
  endpoint.decide('history_compaction', { summary: 'SUM' });
  const again = await tryCompactHistory(run, later);
  // The list now has requests at 1, 4, 6 and 8. The last two are protected, so the new summary
  // takes index 6, behind the older one at 3.
  assert.equal(
    again.messages.findLastIndex(({ data }) => data.additional_kwargs?.last_compaction),
    6,
  );
});

test('each export holds what the ones before do not, and names the last of them', async (t) => {
  const { run, endpoint, uiHistoryService, exportsDirectory } = await startRun(t);
  endpoint.decide('history_compaction', [{ status: 400, error: { message: 'context_length exceeded' } }]);
  const chat = converse(12);
  // The whole chat is shown from the start, so each export has to end at its anchor and not at the
  // end of the view.
  show(uiHistoryService, chat);
  let history: readonly ChatMessage[] = chat.slice(0, 5);
  // Each pass adds one round and compacts. Pass 3 exports round 1, pass 4 round 2, and pass 12
  // round 10, while rounds 11 and 12 stay protected.
  for (let round = 3; round <= 12; round++) {
    history = (await tryCompactHistory(run, [...history, ...chat.slice(2 * round - 1, 2 * round + 1)]))
      .messages;
  }
  const texts = readdirSync(exportsDirectory).map((file) =>
    readFileSync(join(exportsDirectory, file), 'utf8'),
  );
  // The word boundary keeps "reply 1" from matching "reply 10".
  const holding = (text: string) => texts.filter((markdown) => new RegExp(`${text}\\b`).test(markdown));
  for (let round = 1; round <= 10; round++) assert.equal(holding(`reply ${round}`).length, 1);
  // The first export has nothing before it and so carries no link; the others do.
  assert.equal(holding('stands in').length, texts.length - 1);
});

test('a stop while the model sums up changes nothing and closes the banner', async (t) => {
  const { run, endpoint, controller, events } = await startRun(t);
  const pause = new Pause();
  endpoint.decide('history_compaction', [pause]);
  const compaction = tryCompactHistory(run, converse(3));
  // Waits until the model call is under way, so that the abort hits it and not the steps before.
  await pause.reached;
  controller.abort();
  await assert.rejects(compaction);
  // No boundary event: the stop was thrown on without a fallback, and the banner was closed all
  // the same.
  assert.deepEqual(
    events.map(({ type }) => type),
    ['sub_tool_started', 'sub_tool_finished'],
  );
});
