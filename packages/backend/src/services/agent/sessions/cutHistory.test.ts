import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { type ChatMessage, MESSAGE_ID_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { PASS_CHAT_HISTORY_TAG, USER_INPUT_TAG } from '../../AgentHelper/messageTags.ts';
import { ChatHistoryService } from '../../history/ChatHistoryService.ts';
import { HistorySqliteStore } from '../../history/HistorySqliteStore.ts';
import { UIHistoryService } from '../../history/UIHistoryService.ts';
import { getFallbackCompactionHistoryExportService } from '../compaction/fallbackExports.ts';
import { branchFromMessage } from './branchFromMessage.ts';
import { rollbackToMessage } from './rollbackToMessage.ts';

type Entry = [id: string, type: string, content: string, marks?: Record<string, unknown>, fields?: object];

const toMessage = ([id, type, content, marks, fields]: Entry): ChatMessage => ({
  type,
  data: { content, additional_kwargs: { [MESSAGE_ID_KEY]: id, ...marks }, ...fields },
});
const request = (id: string): Entry => [id, 'human', `${USER_INPUT_TAG}${id}`];

/** A chat with these messages in its history, and these ids in its chat view. */
function openChat(t: TestContext, entries: Entry[], viewIds: string[], title = ' Disk \n alarm ') {
  const directory = temporaryDirectory(t);
  const store = new HistorySqliteStore({ filePath: join(directory, 'history.sqlite') });
  t.after(() => store.close());
  const chatHistoryService = new ChatHistoryService({ store });
  const uiHistoryService = new UIHistoryService({ store });
  t.after(() => uiHistoryService.dispose());
  const messages = new Map(entries.map((entry) => [entry[0], toMessage(entry)]));
  chatHistoryService.saveSession({ id: 'chat', title: 'New Session', messages, lastCheckpointOffset: 3 });
  for (const messageId of viewIds) {
    const event: AgentEvent = { type: 'user_input', messageId, content: messageId, inputKind: 'normal' };
    uiHistoryService.recordEvent('chat', event);
  }
  uiHistoryService.renameSession('chat', title);
  const histories = { services: { chatHistoryService, uiHistoryService }, settings: null };
  const idsOf = (sessionId: string) => [
    ...(chatHistoryService.loadSession(sessionId)?.messages.keys() ?? []),
  ];
  return { histories, chatHistoryService, uiHistoryService, idsOf };
}

test('a branch ends with its message; a rollback takes the message away', (t) => {
  t.mock.method(console, 'warn', () => {});
  const call = { tool_calls: [{ id: 'call_1', name: 'wait', args: {} }] };
  const { histories, chatHistoryService, uiHistoryService, idsOf } = openChat(
    t,
    [
      request('ask'),
      ['answer', 'ai', 'Wait.', {}, call],
      ['result', 'tool', 'ok', {}, { tool_call_id: 'call_1' }],
    ],
    ['ask', 'answer', 'banner', 'result'],
  );
  assert.deepEqual(branchFromMessage(histories, 'chat', 'answer', 'branch'), {
    ok: true,
    sessionId: 'branch',
    title: 'Disk alarm_branch',
    messageCount: 2,
  });
  assert.deepEqual(idsOf('branch'), ['ask', 'answer']);
  const branched = chatHistoryService.loadSession('branch')!;
  assert.equal(branched.lastCheckpointOffset, 0);
  assert.deepEqual(
    branched.messages.get('answer')!.data.tool_calls,
    [],
    'a call without its result is refused',
  );

  assert.ok(branchFromMessage(histories, 'chat', 'banner', 'from-view').ok);
  assert.deepEqual(idsOf('from-view'), ['ask', 'answer']);
  assert.equal(uiHistoryService.getMessages('from-view').length, 3);

  assert.deepEqual(rollbackToMessage(histories, 'chat', 'unknown'), { ok: false, removedCount: 0 });
  assert.deepEqual(rollbackToMessage(histories, 'chat', 'banner'), { ok: true, removedCount: 1 });
  assert.deepEqual(rollbackToMessage(histories, 'none', 'ask'), { ok: false, removedCount: 0 });
  assert.deepEqual(rollbackToMessage(histories, 'chat', 'answer'), { ok: true, removedCount: 1 });
  assert.deepEqual(idsOf('chat'), ['ask']);
});

test('a branch that cannot be made leaves nothing behind', (t) => {
  const { histories, chatHistoryService, uiHistoryService } = openChat(
    t,
    [request('ask'), request('hidden')],
    ['ask'],
  );
  const cases = [
    ['none', 'ask', 'Source session not found.'],
    ['chat', 'unknown', 'Branch target message not found.'],
    ['chat', 'hidden', 'Branch target UI message not found.'],
  ] as const;
  for (const [source, target, reason] of cases) {
    assert.deepEqual(branchFromMessage(histories, source, target, 'branch'), { ok: false, reason });
    assert.equal(chatHistoryService.loadSession('branch'), null);
    assert.equal(uiHistoryService.getSession('branch'), null);
  }
});

test('exports follow the summaries that name them', (t) => {
  const foreignFile = join(temporaryDirectory(t), 'notes.md');
  writeFileSync(foreignFile, 'mine');
  const summaryOf = (path: string): Entry => [
    'summary',
    'human',
    `${PASS_CHAT_HISTORY_TAG}\nMarkdown Export Path: ${path}\nRecommended read_file args: filePath="${path}"\n` +
      `Markdown Export Path: ${foreignFile}`,
    { last_compaction: true, fallback_compaction: true },
  ];
  const entries = [request('1'), request('2'), request('3'), request('4')];
  const ids = entries.map(([id]) => id);
  const { histories, chatHistoryService } = openChat(t, entries, ids);
  const exports = getFallbackCompactionHistoryExportService(chatHistoryService);
  const path = exports.exportMarkdownSync({ sessionId: 'chat', title: 'Older', markdown: 'older history' });
  const session = chatHistoryService.loadSession('chat')!;
  const summary = toMessage(summaryOf(path));
  session.messages = new Map([...session.messages].toSpliced(1, 0, ['summary', summary]));
  chatHistoryService.saveSession(session);

  assert.ok(branchFromMessage(histories, 'chat', '4', 'branch').ok);
  const copied = chatHistoryService.loadSession('branch')!.messages.get('summary')!;
  const [copy] = /(?<=Markdown Export Path: ).*/.exec(String(copied.data.content))!;
  assert.notEqual(copy, path);
  assert.deepEqual(copied, toMessage(summaryOf(copy)));
  assert.equal(exports.readManagedMarkdownSync(copy, 'branch'), 'older history');

  assert.ok(rollbackToMessage(histories, 'chat', '4').ok);
  assert.ok(existsSync(path), 'two rounds still follow the summary');
  assert.ok(rollbackToMessage(histories, 'chat', '3').ok);
  assert.deepEqual([...chatHistoryService.loadSession('chat')!.messages.keys()], ['1', '2']);
  assert.deepEqual([existsSync(path), existsSync(copy), existsSync(foreignFile)], [false, true, true]);
});
