import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { ensurePrivateDirectory } from './ensurePrivateDirectory.ts';
import { openSqliteDatabase } from './openSqliteDatabase.ts';
import { replaceFileSync } from './replaceFile.ts';

const rightsOf = (path: string) => (statSync(path).mode & 0o777).toString(8);

test('a directory that was made for the program loses its readers, but not its group', {
  skip: process.platform === 'win32' && 'Windows has no such rights.',
}, (t) => {
  const directory = temporaryDirectory(t);
  for (const [name, made, content, left] of [
    ['by a service manager', 0o755, [], '750'],
    ['for a group', 0o750, [], '750'],
    ['for one user', 0o700, [], '700'],
    ['for others as well', 0o755, ['theirs'], '755'],
  ] as const) {
    const path = join(directory, name);
    mkdirSync(path);
    chmodSync(path, made);
    for (const file of content) writeFileSync(join(path, file), '');
    ensurePrivateDirectory(path);
    assert.equal(rightsOf(path), left, name);
  }
});

test('nobody else reads a database or a new file, also in an open directory', {
  skip: process.platform === 'win32' && 'Windows has no such rights.',
}, (t) => {
  const directory = temporaryDirectory(t);
  chmodSync(directory, 0o755);
  const path = join(directory, 'chats.sqlite');
  const open = () => {
    const database = openSqliteDatabase(path);
    database.pragma('journal_mode = WAL');
    database.exec('CREATE TABLE IF NOT EXISTS chats (text TEXT); INSERT INTO chats VALUES (1)');
    return database;
  };
  const readers = () => readdirSync(directory).filter((name) => statSync(join(directory, name)).mode & 0o007);
  const first = open();
  replaceFileSync(join(directory, 'settings.json'), '{}');
  assert.deepEqual([readdirSync(directory).length, readers()], [4, []]);

  // As an earlier version has left them when it was killed.
  for (const end of ['', '-wal', '-shm']) chmodSync(path + end, 0o644);
  const second = open();
  assert.deepEqual([rightsOf(path), readers()], ['640', []]);
  first.close();
  second.close();
});

test('a group that a directory lets in goes on reading what is in it', {
  skip: process.platform === 'win32' && 'Windows has no such rights.',
}, (t) => {
  const directory = temporaryDirectory(t);
  chmodSync(directory, 0o750);
  const old = join(directory, 'old.sqlite');
  writeFileSync(old, '');
  const made = ['new.sqlite', 'settings.json'].map((name) => join(directory, name));
  openSqliteDatabase(old).close();
  openSqliteDatabase(made[0]!).close();
  replaceFileSync(made[1]!, '{}');
  const usual = 0o666 & ~process.umask();
  for (const path of [old, ...made]) assert.equal(rightsOf(path), usual.toString(8), path);
});
