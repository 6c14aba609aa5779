/*
 * Runs the storage migration against real files in a temporary directory and checks what is left
 * there, what it reports and what the new database gives back. Each test writes legacy JSON, lets
 * `migrate` run once and collect every state change as a line of text, then looks at the directory
 * or reopens the database through `HistorySqliteStore`. The cases cover a full move, a start with
 * nothing to do, and input that cannot be read or stored.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { HistorySqliteStore } from './HistorySqliteStore.ts';
import { HistoryStorageMigration } from './HistoryStorageMigration.ts';

const DATABASE = 'korvash-history.sqlite';
const CHATS = 'korvash-chat-history.json';
const VIEWS = 'korvash-ui-history.json';

/**
 * Has the shape the store loads, so one call serves as legacy input and another as the expected
 * result. Message ids start at `m0` in every chat: they need to be unique only within a session.
 */
function createChat(id: string, messageCount: number) {
  const messages = Array.from({ length: messageCount }, (_, index) => ({
    id: `m${index}`,
    type: 'human',
    data: { type: 'human', data: { content: `Text ${index}` } },
  }));
  return { id, title: id, messages, lastCheckpointOffset: 0, createdAt: 1, updatedAt: 2 };
}

/**
 * `sessions` is `unknown` because the chat file holds an array, the view file an object keyed by
 * id, and some tests write broken records.
 */
function writeLegacy(directory: string, fileName: string, sessions: unknown): void {
  writeFileSync(join(directory, fileName), JSON.stringify({ sessions }));
}

async function migrate(baseDir: string, chunkSize?: number) {
  const progress: string[] = [];
  const migration = new HistoryStorageMigration({
    baseDir,
    chunkSize,
    onStateChange: ({ phase, message, completedUnits, totalUnits, percent }) => {
      progress.push(`${phase}: ${message} ${completedUnits}/${totalUnits} ${percent}%`);
    },
  });
  // A rejection becomes a plain value, so that progress and state can still be read after a failed
  // run.
  const result = await migration.run().catch((error: Error) => error);
  return { progress, result, state: migration.getState() };
}

test('the conversations of both files move into the database, and the files become backups', async (t) => {
  const directory = temporaryDirectory(t);
  const view = { role: 'assistant', content: 'uptime', timestamp: 5 };
  writeLegacy(directory, CHATS, [createChat('a', 3), createChat('b', 4), createChat('c', 0)]);
  writeLegacy(directory, VIEWS, {
    a: {
      id: 'a',
      title: 'View',
      updatedAt: 9,
      messages: [
        { ...view, id: 'v1', type: 'command', streaming: true, metadata: { output: 'up' } },
        { ...view, id: 'v2', type: 'ask' },
      ],
    },
  });
  // Left behind by a database that somebody deleted.
  writeFileSync(join(directory, `${DATABASE}-wal`), 'stale');

  // With chunks of 2, three chats take two steps. A session counts one unit and so does each
  // message: `a` and `b` make (1 + 3) + (1 + 4) = 9, `c` brings 10, the view with its two messages
  // 13; the last 3 of the 16 come with finalizing.
  const { progress, result } = await migrate(directory, 2);
  assert.deepEqual(progress.slice(2), [
    'migrating-backend: Migrating 3 backend conversation sessions. 0/16 0%',
    'migrating-backend: Migrated 2 of 3 backend conversation sessions. 9/16 56%',
    'migrating-backend: Migrated 3 of 3 backend conversation sessions. 10/16 63%',
    'migrating-ui: Migrating 1 UI conversation sessions. 10/16 63%',
    'migrating-ui: Migrated 1 of 1 UI conversation sessions. 13/16 81%',
    'finalizing: Finalizing migrated history storage. 13/16 81%',
    'done: Conversation history migration finished. 16/16 100%',
  ]);
  assert.deepEqual(result, {
    migrated: true,
    detectedLegacy: true,
    sqliteDbPath: join(directory, DATABASE),
    migratedChatSessions: 3,
    migratedUiSessions: 1,
  });
  // Backup names carry the time of the run, so its digits are masked. The exact list also proves
  // that the stale `-wal` file is gone.
  const files = readdirSync(directory).map((name) => name.replace(/\d{8}-\d{6}/, 'STAMP'));
  assert.deepEqual(files.sort(), [
    'korvash-chat-history.backup-STAMP.json',
    DATABASE,
    'korvash-ui-history.backup-STAMP.json',
  ]);

  const store = new HistorySqliteStore({ filePath: join(directory, DATABASE) });
  // The strict comparison also needs `lastProfileMaxTokens` to be absent: a null column is left
  // out on reading, not returned as undefined.
  assert.deepEqual(store.loadChatSession('b'), createChat('b', 4));
  const { messages } = store.loadUiSession('a')!;
  // The command that was still streaming comes back closed, with a note added to its output; the
  // `ask` message does not come back at all.
  assert.deepEqual(
    messages.map(({ id, streaming, metadata }) => ({ id, streaming, metadata })),
    [
      {
        id: 'v1',
        streaming: false,
        metadata: {
          output: 'up\n[Session closed before command finished]',
          exitCode: -1,
          unseen: 'session-ended',
        },
      },
    ],
  );
  assert.equal(store.getMeta('storage_format'), 'sqlite');
  store.close();
});

test('without legacy files, or beside a database, nothing happens', async (t) => {
  const directory = temporaryDirectory(t);
  // A total of 0 gives 0%, even when done.
  const expected = [
    'detecting: Checking stored conversations. 0/0 0%',
    'done: History storage is ready. 0/0 0%',
  ];
  assert.deepEqual((await migrate(directory)).progress, expected);
  assert.deepEqual(readdirSync(directory), []);
  // Opening the store is enough to create the database, which then takes precedence over a legacy
  // file written later.
  new HistorySqliteStore({ filePath: join(directory, DATABASE) }).close();
  writeLegacy(directory, CHATS, [createChat('a', 1)]);
  assert.deepEqual((await migrate(directory)).progress, expected);
  assert.ok(existsSync(join(directory, CHATS)));
});

test('a bad record stops the migration, is named, and leaves everything for the next start', async (t) => {
  const directory = temporaryDirectory(t);
  const good = createChat('a', 2);
  // Sessions and messages are counted from 1 in the errors. `JSON.stringify` drops an undefined
  // title, hence "missing"; the repeated `m0` is refused only by the database, on insertion.
  const cases: [sessions: unknown[], error: string][] = [
    [
      [good, { ...createChat('b', 0), title: undefined }],
      'korvash-chat-history.json: session 2 (b): the field "title" is missing.',
    ],
    [
      [{ ...good, messages: [good.messages[0], { id: 'x', type: 'ai' }] }],
      'korvash-chat-history.json: session 1 (a): message 2: the field "data" is missing.',
    ],
    [
      [{ ...good, messages: [good.messages[0], good.messages[0]] }],
      'korvash-chat-history.json: session a: message 2 (m0): UNIQUE constraint failed: chat_session_messages.session_id, chat_session_messages.message_id',
    ],
  ];
  for (const [sessions, error] of cases) {
    writeLegacy(directory, CHATS, sessions);
    const { result, state } = await migrate(directory);
    assert.ok(result instanceof Error);
    assert.equal(result.message, error);
    assert.deepEqual([state.status, state.blocking, state.ready, state.error], ['error', true, false, error]);
    // No database and no backup may remain. The next case shares this directory, and a leftover
    // database would make its run end without reading the file.
    assert.deepEqual(readdirSync(directory), [CHATS]);
  }
  writeFileSync(join(directory, CHATS), '{"sessions": [');
  // Only the file name and the word JSON are fixed, since the rest is the parser's own wording.
  assert.match((await migrate(directory)).state.error!, /^korvash-chat-history\.json: .*JSON/);

  // A blank file counts as an empty history, not as broken JSON, and is still migrated.
  writeFileSync(join(directory, CHATS), ' \n');
  const { result, progress } = await migrate(directory);
  assert.ok(!(result instanceof Error) && result.migrated);
  assert.match(progress.at(-2)!, /2\/3 67%$/);
});
