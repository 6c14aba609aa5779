/*
 * Saves, changes and reloads conversations through the history service on a real SQLite file, one
 * fresh database per test. Several tests open a second connection to the same file, to install
 * triggers that record writes or make them fail. Others compare what the service returns with what
 * the store holds. The common thread is that a save writes only what differs, yet leaves the
 * stored conversation equal to the one in memory.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { ChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openSqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { ChatHistoryService } from './ChatHistoryService.ts';
import { HistorySqliteStore } from './HistorySqliteStore.ts';

/**
 * Hands out the store too, so that a test can get at the file or at raw entries behind the
 * service's back.
 */
function open(t: TestContext) {
  const store = new HistorySqliteStore({ filePath: join(temporaryDirectory(t), 'history.sqlite') });
  t.after(() => store.close());
  return { store, service: new ChatHistoryService({ store }) };
}

function createMessage(content: string): ChatMessage {
  return { type: 'human', data: { content } };
}

function createSession(count: number): ChatSession {
  const entries = Array.from({ length: count }, (_, n) => [`m${n}`, createMessage(`Text ${n}`)] as const);
  return { id: 's', title: 'New Session', messages: new Map(entries), lastCheckpointOffset: 0 };
}

/** Puts the changed list into the session, the way a run does: unchanged messages stay the same objects. */
function edit(session: ChatSession, change: (entries: [string, ChatMessage][]) => unknown): void {
  // The list is new but the message objects are not, so a change made to one of them in place
  // reaches the session as well.
  const entries = [...session.messages];
  change(entries);
  session.messages = new Map(entries);
}

function listMessages(session: ChatSession): [string, ChatMessage][] {
  return [...session.messages];
}

/** Lets the database itself note which messages it was told to write or delete. */
function watchMessages(t: TestContext, store: HistorySqliteStore): () => string[] {
  const observer = openSqliteDatabase(store.getFilePath());
  t.after(() => observer.close());
  // An id is noted once, at its first touch, however often it is written; the row order is thus
  // the order of first touches.
  observer.exec('CREATE TABLE touched (id TEXT PRIMARY KEY ON CONFLICT IGNORE)');
  // A deleted row has no new version, so its id must come from the old one.
  for (const [event, row] of Object.entries({ INSERT: 'NEW', UPDATE: 'NEW', DELETE: 'OLD' })) {
    observer.exec(`CREATE TRIGGER on_${event} AFTER ${event} ON chat_session_messages
      BEGIN INSERT INTO touched VALUES (${row}.message_id); END`);
  }
  // Reading also empties the list, so each call reports only what happened since the one before.
  return () => {
    const rows = observer.prepare<{ id: string }>('SELECT id FROM touched ORDER BY rowid').all();
    observer.exec('DELETE FROM touched');
    return rows.map(({ id }) => id);
  };
}

test('whatever a run does to a long conversation, a save stores exactly that and touches nothing else', (t) => {
  const { store, service } = open(t);
  service.saveSession(createSession(300));
  // Installed after the first save, or its 300 inserts would show up in the first case.
  const takeTouched = watchMessages(t, store);

  const added = createMessage('Added');
  // The cases build on each other, since each starts from what the last one saved. The summary
  // goes in at 299 and pushes m299, a and b back by one, so these are written along with it. The
  // swap then finds a at 301 and puts it behind b. The rollback keeps m0 to m297, and dropping 297
  // of those leaves m297, which moves to the front: 297 deletions and one move touch all 298.
  const changes: [name: string, change: (entries: [string, ChatMessage][]) => unknown, touched: string[]][] =
    [
      ['nothing', () => {}, []],
      ['a turn', (entries) => entries.push(['a', added], ['b', added]), ['a', 'b']],
      ['a changed copy', (entries) => entries.splice(9, 1, ['m9', createMessage('x'.repeat(9000))]), ['m9']],
      ['a change in place', (entries) => (entries[299]![1].data.content += '!'), ['m299']],
      ['a summary', (entries) => entries.splice(299, 0, ['sum', added]), ['m299', 'a', 'b', 'sum']],
      ['a swap', (entries) => entries.push(entries.splice(301, 1)[0]!), ['a', 'b']],
      ['a rollback', (entries) => entries.splice(298), ['m298', 'sum', 'm299', 'b', 'a']],
      ['the oldest dropped', (entries) => entries.splice(0, 297), [...createSession(298).messages.keys()]],
    ];
  for (const [name, change, touched] of changes) {
    const session = service.loadSession('s')!;
    edit(session, change);
    service.saveSession(session);
    assert.deepEqual(listMessages(service.loadSession('s')!), listMessages(session), name);
    assert.deepEqual(takeTouched(), touched, name);
  }
});

test('a conversation that is read piece by piece is whole', (t) => {
  const { store, service } = open(t);
  // No messages, a single one and two longer lists; the count only grows, so each save adds to the
  // same session.
  for (const count of [0, 1, 32, 100]) {
    service.saveSession(createSession(count));
    // Spreading the messages reads them through to the end, which makes the opened session
    // comparable with the one loaded in one go.
    const session = store.openChatSession('s')!;
    assert.deepEqual({ ...session, messages: [...session.messages] }, store.loadChatSession('s'));
  }
});

test('a save after somebody else has written the session compares everything again', (t) => {
  const { service } = open(t);
  service.saveSession(createSession(300));
  const mine = service.loadSession('s')!;
  const other = service.loadSession('s')!;
  // Cuts the stored conversation to 50 messages while "mine" still holds 300.
  edit(other, (entries) => entries.splice(50));
  service.saveSession(other);
  mine.messages.set('last', createMessage('Last'));
  // Going by what it had loaded, this save would write only the new message, and m50 to m299 would
  // stay lost.
  service.saveSession(mine);
  assert.deepEqual(listMessages(service.loadSession('s')!), listMessages(mine));
});

test('the stored title and creation time outlive later saves; a rename changes the title', (t) => {
  const { service } = open(t);
  const session = createSession(1);
  service.saveSession(session);
  const { createdAt } = service.exportSession('s')!;
  // The different title is passed over: once a session is stored, only a rename changes it.
  service.saveSession({ ...session, title: 'Another', lastProfileMaxTokens: 1000 });
  assert.deepEqual(service.getSessionMeta('s'), { createdAt, title: 'New Session' });
  service.renameSession('s', 'Renamed');
  // This object still carries the first title, which must not undo the rename.
  service.saveSession(session);
  assert.deepEqual(service.getSessionMeta('s'), { createdAt, title: 'Renamed' });
  assert.equal(service.getAllSessionSummaries()[0]!.messagesCount, 1);
});

test('a conversation that the disk has no room for can still be exported', (t) => {
  const { store, service } = open(t);
  const disk = openSqliteDatabase(store.getFilePath());
  t.after(() => disk.close());
  disk.exec(`CREATE TRIGGER full BEFORE INSERT ON chat_session_messages
    BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
  assert.throws(() => service.saveSession(createSession(2)), /disk is full/);
  // Taken while inserts still fail, so the messages cannot come from the table they never reached.
  const exported = service.exportSession('s');
  disk.exec('DROP TRIGGER full');
  service.saveSession(createSession(2));
  // After a save that succeeds, the export has to give the same messages as the one made during
  // the failure.
  assert.deepEqual(exported?.messages, service.exportSession('s')?.messages);
});

test('only a whole marker tells of an interrupted run', (t) => {
  const { store, service } = open(t);
  const marker = { runId: 'run-1', startedAt: 5, inputPreview: 'Restart nginx' };
  assert.equal(service.getRunMarker('s'), null);
  service.setRunMarker('s', marker);
  assert.deepEqual(service.getRunMarker('s'), marker);
  service.clearRunMarker('s');
  assert.equal(service.getRunMarker('s'), null);
  for (const text of ['{}', 'null', '{"runId":']) {
    // Written past the service: an object without fields, a null and text that breaks off must
    // each count as no marker, not raise an error.
    store.setMeta('run-marker:s', text);
    assert.equal(service.getRunMarker('s'), null, text);
  }
});

test('deleting a conversation leaves the others and every chat view', (t) => {
  const { store, service } = open(t);
  const summary = { id: 's', title: 'View', updatedAt: 1, messagesCount: 0, lastMessagePreview: '' };
  // The view has the same id as the conversation, so a delete that reached too far would take it
  // too.
  store.saveUiSessions([{ session: { ...summary, messages: [] }, summary }]);
  service.saveSession(createSession(3));
  service.saveSession({ ...createSession(3), id: 'kept' });
  // The repeated id and the blank ones must do no harm.
  service.deleteSessions(['s', 's', ' ', '']);
  assert.equal(service.loadSession('s'), null);
  assert.equal(service.loadSession('kept')!.messages.size, 3);
  assert.equal(store.loadUiSession('s')!.title, 'View');
  // The id can be used again, and the new conversation has to be stored in full, with nothing left
  // of the three earlier messages.
  service.saveSession(createSession(2));
  assert.equal(service.loadSession('s')!.messages.size, 2);
});
