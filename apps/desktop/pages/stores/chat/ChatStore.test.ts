import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ChatOutline, UiMessage, UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import { autorun } from 'mobx';
import { standInPage, storedPanels } from '../../../tests/drivers/standInWindow.ts';

type Update = UiUpdateAction extends infer Each
  ? Each extends unknown
    ? Omit<Each, 'sessionId'>
    : never
  : never;

function message(id: string, fields: Partial<UiMessage> = {}): UiMessage {
  return {
    id,
    role: 'assistant',
    type: 'text',
    content: id,
    timestamp: 1,
    backendMessageId: `b-${id}`,
    ...fields,
  };
}

function outline(id: string, fields: Partial<ChatOutline> = {}): ChatOutline {
  const rest = { isBusy: false, lockedProfileId: null, questions: [] };
  return { id, title: `Title of ${id}`, updatedAt: 1, messagesCount: 0, ...rest, ...fields };
}

async function openChat(t: TestContext) {
  const page = standInPage(t);
  const store = await page.started();
  const session = store.chat.activeSession!;
  const push = (...updates: Update[]) => {
    for (const update of updates) page.host.push('agent:ui-update', { ...update, sessionId: session.id });
    return page.host.settled();
  };
  const sent = () =>
    page.host
      .requests('agent:startTask')
      .map(([, input]) => (typeof input === 'string' ? input : input.text));
  return { ...page, store, chat: store.chat, session, push, sent };
}

test('streamed text redraws its message and leaves the list alone', async (t) => {
  const { session, push } = await openChat(t);
  await push(
    { type: 'ADD_MESSAGE', message: message('u', { role: 'user', content: ' disk\n full? ' }) },
    { type: 'ADD_MESSAGE', message: message('a', { streaming: true }) },
    { type: 'ADD_MESSAGE', message: message('u2', { role: 'user' }) },
  );
  const row = session.messagesById.get('a')!;
  const drawn: string[] = [];
  let lists = 0;
  autorun(() => drawn.push(`${row.content}|${row.metadata?.output ?? ''}|${row.streaming}`));
  autorun(() => [session.messages, session.renderListVersion, lists++]);
  await push(
    { type: 'APPEND_CONTENT', messageId: 'a', content: 'b' },
    { type: 'APPEND_OUTPUT', messageId: 'a', outputDelta: 'out' },
    { type: 'ADD_MESSAGE', message: message('a', { content: 'again' }) },
  );
  assert.deepEqual(drawn, ['a||true', 'ab||true', 'ab|out|true', 'again||undefined']);
  assert.deepEqual([lists, session.title, session.isSessionBusy], [1, 'disk full?', false]);
});

test('inserts and rollbacks keep compaction boundaries at their anchors', async (t) => {
  const { session, push } = await openChat(t);
  const insert = (added: UiMessage, anchor: string, placement: 'before' | 'after') =>
    push({
      type: 'INSERT_MESSAGE',
      message: added,
      anchorMessageId: '?',
      anchorBackendMessageId: `b-${anchor}`,
      placement,
    });
  await push(...['1', '2', '3'].map((id) => ({ type: 'ADD_MESSAGE' as const, message: message(id) })));
  const metadata = { compactionBoundaryTargetBackendMessageId: 'b-3' };
  await insert(message('cut', { type: 'compaction_boundary', metadata }), '1', 'before');
  await insert(message('1'), '2', 'after');
  await insert(message('lost'), 'nowhere', 'after');
  assert.deepEqual(session.messageIds, ['2', '1', 'cut', '3']);

  await push(
    { type: 'SESSION_PROFILE_LOCKED', lockedProfileId: 'p' },
    { type: 'ROLLBACK', messageId: 'b-3' },
  );
  assert.deepEqual([...session.messagesById.keys()].sort(), ['1', '2']);
  assert.deepEqual(
    [session.messageIds, session.isSessionBusy, session.lockedProfileId],
    [['2', '1'], false, null],
  );
});

test('the name of a chat goes with the message that gave it, and one that somebody gave stays', async (t) => {
  const { session, push } = await openChat(t);
  const titles: string[] = [];
  for (const name of [undefined, 'Mine']) {
    for (const id of ['1', '2']) {
      await push({ type: 'ADD_MESSAGE', message: message(id, { role: 'user', content: `Ask ${id}` }) });
      if (name) session.title = name;
      titles.push(session.title);
      await push({ type: 'ROLLBACK', messageId: `b-${id}` });
      titles.push(session.title);
    }
  }
  assert.deepEqual(titles, ['Ask 1', 'New Chat', 'Ask 2', 'New Chat', ...Array(4).fill('Mine')]);
});

test('a chat that streams while it is read loses no text and shows none twice', async (t) => {
  const { host, newWindow } = standInPage(t);
  host.store(storedPanels({ chat: ['live'] }));
  host.handlers['agent:outlineChats'] = () => [outline('live', { isBusy: true, messagesCount: 3 })];
  const parts = host.defer('agent:readTranscript');
  const append = (content: string) =>
    host.push('agent:ui-update', { type: 'APPEND_CONTENT', sessionId: 'live', messageId: 'c', content });
  const store = newWindow();
  const starting = store.bootstrap();
  await host.settled();
  append('two ');
  assert.equal(store.isBootstrapped, false);
  parts[0]!.resolve({ messages: [message('c', { content: 'one two ' })], earlierCount: 2 });
  await starting;
  append('three');
  const { activeSession } = store.chat;
  const read = () => activeSession!.messages.map(({ content }) => content);
  assert.deepEqual(
    [read(), activeSession!.title, activeSession!.isThinking],
    [['one two three'], 'Title of live', true],
  );

  // The message that stood first goes while what stands before it is on its way.
  parts[1]!.resolve({ messages: [message('b')], earlierCount: 1 });
  await host.settled();
  host.push('agent:ui-update', { type: 'REMOVE_MESSAGE', sessionId: 'live', messageId: 'b' });
  parts[2]!.resolve({ messages: [message('a')], earlierCount: 0 });
  await host.settled();
  parts[3]!.resolve({ messages: [message('a')], earlierCount: 0 });
  await host.settled();
  assert.deepEqual(read(), ['a', 'one two three']);
  assert.deepEqual(host.requests('agent:readTranscript'), [
    ['live', null],
    ['live', 'c'],
    ['live', 'b'],
    ['live', 'c'],
  ]);
});

test('a transcript is read once its chat is shown; until then the chat tells what its tab needs', async (t) => {
  const { host, newWindow, started } = standInPage(t);
  host.store(storedPanels({ chat: ['hidden', 'shown'] }));
  const ask = message('ask', { type: 'ask' });
  let hidden = outline('hidden', { isBusy: true, messagesCount: 9, questions: [ask] });
  host.handlers['agent:outlineChats'] = (ids) =>
    [hidden, outline('shown')].filter(({ id }) => ids.includes(id));
  const { chat, layout } = await started(newWindow());
  const session = chat.getSessionById('hidden')!;
  const told = () => [session.title, session.isSessionBusy, session.waitsForUser, session.messagesCount];
  assert.deepEqual(told(), ['Title of hidden', true, true, 9]);
  host.push('agent:ui-update', { type: 'ADD_MESSAGE', sessionId: 'hidden', message: message('new') });
  assert.equal(session.messagesCount, 10);

  // Somebody else takes it back to a message that this window does not hold.
  hidden = outline('hidden', { title: 'New Chat', messagesCount: 2 });
  host.push('agent:ui-update', { type: 'ROLLBACK', sessionId: 'hidden', messageId: 'b-early' });
  await host.settled();
  assert.deepEqual(told(), ['New Chat', false, false, 2]);
  assert.deepEqual(host.requests('agent:readTranscript'), [['shown', null]]);

  host.handlers['agent:readTranscript'] = () => ({ messages: [message('a'), message('b')], earlierCount: 0 });
  layout.setPanelActiveTab('chat', 'hidden');
  await host.settled();
  assert.deepEqual(session.messageIds, ['a', 'b']);
  layout.setPanelActiveTab('chat', 'shown');
  layout.setPanelActiveTab('chat', 'hidden');
  assert.deepEqual(host.requests('agent:readTranscript'), [
    ['shown', null],
    ['hidden', null],
  ]);
});

test('chats come back as far as the host knows them, also those of other windows', async (t) => {
  const { host, newWindow, started } = standInPage(t);
  host.store(storedPanels({ chat: ['a', 'unsent', 'written', 'b'] }));
  host.handlers['agent:outlineChats'] = (ids) =>
    ids.filter((id) => !['unsent', 'written'].includes(id)).map((id) => outline(id));
  const open = {
    draft: { text: 'Wait', images: [] },
    queue: { isOn: false, isRunning: false, prompts: [] },
  };
  host.handlers['chats:list'] = () => ({ written: open, detached: open });
  const { chat, layout, openChatSessionFromHistory } = await started(newWindow());
  const expected = ['a', 'written', 'b', 'detached'];
  assert.deepEqual([layout.getPanelTabIds('chat'), chat.activeSessionId], [expected, 'b']);

  await assert.rejects(openChatSessionFromHistory('unsent'), { message: 'Session not found: unsent' });
  assert.deepEqual(layout.getPanelTabIds('chat'), [...expected, 'unsent']);
});

test('closing and deleting hand over to the left neighbour, and a chat always remains', async (t) => {
  const { chat, host, session } = await openChat(t);
  const [second, third, fourth] = [chat.createSession(), chat.createSession(), chat.createSession()];
  chat.closeSession(fourth);
  assert.equal(chat.activeSessionId, third);
  await assert.rejects(chat.deleteChatSession(third));
  assert.equal(chat.sessions.length, 3);
  host.handlers['agent:deleteChatSession'] = host.handlers['agent:deleteChatSessions'] = () => {};
  await chat.deleteChatSession(third);
  assert.equal(chat.activeSessionId, second);
  await chat.deleteChatSessions([session.id, second]);
  assert.deepEqual([chat.sessions.length, chat.activeSession?.title], [1, 'New Chat']);
});

test('of two sends at once only one starts a task, with clean image references', async (t) => {
  const { store, session, host } = await openChat(t);
  const images = [
    { attachmentId: ' img ', fileName: '', status: 'missing' as const },
    { fileName: 'nothing.png' },
  ];
  const sends = [
    store.sendChatMessage(session.id, { text: 'a', images }),
    store.sendChatMessage(session.id, { text: 'b', images }),
  ];
  assert.deepEqual(await Promise.all(sends), [true, false]);
  assert.deepEqual(host.requests('agent:startTask'), [
    [
      session.id,
      { text: 'a', images: [{ attachmentId: 'img', status: 'missing' }] },
      { startMode: 'normal' },
    ],
  ]);
});

test('after a message the model is waited for from then on, however long the chat has rested', async (t) => {
  const { store, session, push } = await openChat(t);
  await push({ type: 'ADD_MESSAGE', message: message('a') });
  const later = Date.now() + 31_000;
  t.mock.method(Date, 'now', () => later);
  await store.sendChatMessage(session.id, 'Go on');
  assert.deepEqual([session.waitsForModel, session.measureSilenceMs()], [true, 0]);
});

test('a task that the host refuses frees the chat, unless a later one runs', async (t) => {
  const { store, session, host, push } = await openChat(t);
  const tasks = host.defer('agent:startTask');
  await store.sendChatMessage(session.id, 'first');
  await push({ type: 'SESSION_READY' });
  await store.sendChatMessage(session.id, 'second');
  for (const [index, isBusy] of [true, false].entries()) {
    tasks[index]!.reject(new Error('refused'));
    await push();
    assert.deepEqual([session.isSessionBusy, session.isThinking], [isBusy, isBusy]);
  }
});
