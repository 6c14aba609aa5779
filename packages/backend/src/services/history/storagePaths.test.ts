/*
 * Checks how the store directory is chosen from the environment, and that asking whether a store
 * exists does not create one.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { HistorySqliteStore } from './HistorySqliteStore.ts';
import { resolveHistoryStorageDir, resolveHistoryStoragePaths } from './storagePaths.ts';

test('the store directory follows the environment of the moment; blank settings count as none', (t) => {
  const environment = t.mock.property(process, 'env', {});
  // Columns are KORVASH_STORE_DIR, KORBACKEND_DATA_DIR and the expected path. ' data ' is trimmed,
  // resolved against the working directory and wins over '/other'; two blanks lead to the home
  // directory.
  const cases = [
    [' data ', '/other', resolve('data')],
    ['  ', ' /other ', '/other'],
    ['', ' ', join(homedir(), '.korbackend-data')],
  ] as const;
  for (const [store, data, expected] of cases) {
    environment.mock.mockImplementation({ KORVASH_STORE_DIR: store, KORBACKEND_DATA_DIR: data });
    assert.equal(resolveHistoryStorageDir(), expected);
  }
});

test('looking for a store creates none', (t) => {
  const { sqliteDbPath } = resolveHistoryStoragePaths(join(temporaryDirectory(t), 'new', 'store'));
  assert.equal(HistorySqliteStore.hasInitializedStore(sqliteDbPath), false);
  assert.ok(!existsSync(sqliteDbPath));
  // Opening and closing a store is enough to make it count as initialized, even with nothing saved
  // in it.
  new HistorySqliteStore({ filePath: sqliteDbPath }).close();
  assert.equal(HistorySqliteStore.hasInitializedStore(sqliteDbPath), true);
});
