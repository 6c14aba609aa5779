import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { PassChatTempExportService } from './PassChatTempExportService.ts';

const CHAT = { sessionId: 'chat-1', title: 'Disk alarm', markdown: '# Disk alarm' };

test('an export is for its owner alone, also where a readable file or a link stood', async (t) => {
  const baseDir = join(temporaryDirectory(t), 'exports');
  const service = new PassChatTempExportService({ baseDir });
  const path = service.buildFilePath(CHAT);
  mkdirSync(baseDir, { mode: 0o755 });
  const outside = join(dirname(baseDir), 'outside.txt');
  writeFileSync(outside, 'untouched');

  for (const write of [() => service.exportMarkdown(CHAT), () => service.exportMarkdownSync(CHAT)]) {
    writeFileSync(path, 'older', { mode: 0o644 });
    assert.equal(await write(), path);
    assert.equal(statSync(path).mode & 0o777, 0o600);
    service.deleteManagedExportPath(path);
    symlinkSync(outside, path);
    assert.equal(service.readManagedMarkdownSync(path), undefined);
    await write();
    assert.equal(service.readManagedMarkdownSync(path), CHAT.markdown);
  }
  assert.equal(statSync(baseDir).mode & 0o777, 0o700);
  assert.equal(statSync(outside).size, 'untouched'.length);
  assert.notEqual(service.buildFilePath({ ...CHAT, title: 'Disk alarm!' }), path);
});

test('in the temporary directory no chat goes through a folder or link that another user may have made', async (t) => {
  const temporary = temporaryDirectory(t);
  const { TMPDIR } = process.env;
  process.env.TMPDIR = temporary;
  t.after(() => {
    if (TMPDIR === undefined) delete process.env.TMPDIR;
    else process.env.TMPDIR = TMPDIR;
  });
  const folder = join(temporary, 'korvash-pass-chats');
  const foreign = join(temporary, 'foreign');
  const service = new PassChatTempExportService();

  mkdirSync(foreign, { mode: 0o755 });
  symlinkSync(foreign, folder);
  const path = await service.exportMarkdown(CHAT);
  assert.equal(dirname(dirname(path)), temporary);
  assert.equal(service.readManagedMarkdownSync(path), CHAT.markdown);
  assert.equal(await service.exportMarkdown(CHAT), path);
  assert.deepEqual([readdirSync(foreign), statSync(foreign).mode & 0o777], [[], 0o755]);

  rmSync(folder);
  mkdirSync(folder);
  const getuid = t.mock.method(process as { getuid(): number }, 'getuid', () => statSync(folder).uid + 1);
  const other = await new PassChatTempExportService().exportMarkdown(CHAT);
  assert.notEqual(dirname(other), folder);
  assert.deepEqual(readdirSync(folder), []);
  // Now both names are taken, as far as this user can tell.
  await assert.rejects(new PassChatTempExportService().exportMarkdown(CHAT), /belongs to another user/);
  getuid.mock.restore();
  assert.equal(dirname(await new PassChatTempExportService().exportMarkdown(CHAT)), folder);
});

test('only the newest exports stay, and what is no export is left alone', async (t) => {
  const baseDir = temporaryDirectory(t);
  const service = new PassChatTempExportService({ baseDir, maxFiles: 3 });
  writeFileSync(join(baseDir, 'notes.md'), '');
  const paths = [1, 2, 3].map((number) => {
    const path = service.exportMarkdownSync({ ...CHAT, title: `Chat ${number}` });
    utimesSync(path, number, number);
    return path;
  });
  const newest = await service.exportMarkdown(CHAT);
  const expected = [...paths.slice(1), newest].map((path) => basename(path));
  assert.deepEqual(readdirSync(baseDir).sort(), [...expected, 'notes.md'].sort());
});

test('paths that come back are checked before anything is read or deleted', (t) => {
  const baseDir = temporaryDirectory(t);
  const service = new PassChatTempExportService({ baseDir, maxFiles: null, groupBySession: true });
  const path = service.exportMarkdownSync(CHAT);
  const name = basename(path);
  const nested = join(baseDir, 'nested', name);
  mkdirSync(dirname(nested));
  writeFileSync(nested, 'not an export');

  const refused = [
    nested,
    join(baseDir, name.toUpperCase()),
    join(baseDir, 'pass-chat_0123456789ab.md'),
    '/etc/passwd',
  ];
  for (const candidate of refused)
    assert.equal(service.resolveManagedExportPath(candidate), undefined, candidate);
  assert.equal(service.resolveManagedExportPath(`${baseDir}/nested/../${name}`, 'chat-1'), path);

  service.deleteManagedExportPath(path, 'chat-2');
  service.deleteExportsForSession('chat-2');
  assert.equal(service.readManagedMarkdownSync(path, 'chat-2'), undefined);
  assert.equal(service.readManagedMarkdownSync(path, 'chat-1'), CHAT.markdown);
  for (const id of ['chat-2', 'chat-1']) service.rewriteExports((text) => text.replace('Disk', id), id);
  assert.equal(service.readManagedMarkdownSync(path), '# chat-1 alarm');
  // An earlier version has not said whose they are.
  const unnamed = new PassChatTempExportService({ baseDir, maxFiles: null }).exportMarkdownSync(CHAT);
  service.rewriteExports((text) => text.replace('Disk', 'No'));
  assert.equal(readFileSync(unnamed, 'utf8'), '# No alarm');
  service.deleteExportsForSession('chat-1');
  assert.deepEqual([path, unnamed, nested].map(existsSync), [false, true, true]);
});
