import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { HistoryStorageMigration } from '../../history/HistoryStorageMigration.ts';
import { resolveHistoryStoragePaths } from '../../history/storagePaths.ts';
import { COMPOUNDING_DB_FILE, CompoundingStore } from '../../learning/CompoundingStore.ts';

const PICTURES = ['iVBORw0KGgoAAAA1', 'iVBORw0KGgoAAAA2'];

test('a deleted chat takes along its pictures and all that quotes it, and gives its room back', async (t) => {
  const { host, model, directory } = await startAgentHost(t, {
    settings: { experimental: { taskFinishGuardEnabled: false } },
  });
  const images = await Promise.all(
    PICTURES.map((dataBase64) => host.services.imageAttachmentService.saveImageAttachment({ dataBase64 })),
  );
  const ask = async (sessionId: string, text: string, shown = images) => {
    model.expect('Yes.');
    await host.gateway.dispatchTask(sessionId, { text, images: shown });
  };
  await ask('kept', 'Is this one in use?', images.slice(0, 1));
  await ask('deleted', `My secret plan ${'x'.repeat(8_000_000)}`);
  const memory = new CompoundingStore({ filePath: join(directory, COMPOUNDING_DB_FILE) });
  t.after(() => memory.close());
  host.agent.setCompoundingStore(memory);
  memory.upsertGoal({ id: 'goal', sessionId: 'deleted', text: 'My secret plan', status: 'open' });
  memory.recordProbe('deleted', 'disk', 'My secret plan', 'df -h', true);
  await host.gateway.renameSession('deleted', 'Plans');
  await ask('kept', 'See [MENTION_PASS_CHAT:#deleted##Plans#] and [MENTION_PASS_CHAT:#kept##This#]', []);
  const exports = () => readdirSync(join(tmpdir(), 'korvash-pass-chats'));
  assert.equal(exports().length, 2);
  const { sqliteDbPath } = resolveHistoryStoragePaths(directory);
  const pictures = () =>
    readdirSync(join(directory, 'image_attachments')).filter((name) => name.endsWith('.png'));
  host.chatHistory.dropOldVersions();
  const fullSize = statSync(sqliteDbPath).size;
  assert.equal(pictures().length, 2);

  await host.gateway.deleteChatSession('deleted');
  while (pictures().length > 1 || statSync(sqliteDbPath).size > fullSize / 2) await pause(10);
  assert.deepEqual(pictures(), [`${images[0]!.attachmentId}.png`]);
  const telling = readdirSync(directory, { recursive: true, withFileTypes: true }).filter(
    (entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes('My secret plan'),
  );
  assert.deepEqual(telling, []);
  assert.equal(exports().length, 1);
  assert.deepEqual(
    host.ledger.listRuns().map(({ sessionId, inputPreview }) => [sessionId, inputPreview]),
    [
      ['kept', 'See @Pass Chat: Plans and @Pass Chat: This'],
      ['deleted', undefined],
      ['kept', 'Is this one in use?'],
    ],
  );
});

test('a message that is taken back is quoted no more, and what stands before it still is', async (t) => {
  const { host, model } = await startAgentHost(t, {
    settings: { experimental: { taskFinishGuardEnabled: false } },
  });
  for (const question of ['Which disk is full?', 'My secret plan', 'And now?']) {
    model.expect('Yes.');
    await host.gateway.dispatchTask('chat', question);
  }
  const requests = host.uiHistory.getMessages('chat').filter(({ role }) => role === 'user');
  await host.gateway.rollbackSessionToMessage('chat', requests[1]!.backendMessageId!);
  assert.deepEqual(
    host.ledger.listRuns().map(({ inputPreview }) => inputPreview),
    [undefined, undefined, 'Which disk is full?'],
  );
});

test('a history from before that is built anew once, with all that it holds', async (t) => {
  const baseDir = temporaryDirectory(t);
  const { sqliteDbPath } = resolveHistoryStoragePaths(baseDir);
  const old = new DatabaseSync(sqliteDbPath);
  old.exec("PRAGMA journal_mode = WAL; CREATE TABLE kept AS SELECT 'text' AS word");
  const readMode = () => {
    const database = new DatabaseSync(sqliteDbPath);
    const mode = database.prepare('PRAGMA auto_vacuum').get()?.auto_vacuum;
    const word = database.prepare('SELECT word FROM kept').get()?.word;
    database.close();
    return [mode, word];
  };
  // What another program has open must not be replaced: its log would damage the new file.
  await new HistoryStorageMigration({ baseDir }).run();
  assert.deepEqual(readMode(), [0, 'text']);
  old.close();
  await new HistoryStorageMigration({ baseDir }).run();
  assert.deepEqual(readMode(), [2, 'text']);
  assert.ok(!existsSync(`${sqliteDbPath}.rebuilt`));
});
