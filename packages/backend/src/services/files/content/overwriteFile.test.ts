import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { linkSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openTestTabs } from '@tovrel/testing/testTabs.ts';
import { FileSystemService } from '../FileSystemService.ts';
import { overwriteFile } from './overwriteFile.ts';

const limitFileSize = (bytes: number | 'unlimited') =>
  execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`]);

test('a write that finds no room leaves the old content, or says that it could not', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const [path, link, fresh] = ['file', 'link', 'fresh'].map((name) => join(directory, name));
  const old = Buffer.alloc(4075, 'old\n');
  writeFileSync(path, old);
  linkSync(path, link);
  const longer = 'new\n'.repeat(1100);

  limitFileSize(4096);
  t.after(() => limitFileSize('unlimited'));
  const files = new FileSystemService(terminalService);
  for (const write of [
    () => overwriteFile(terminalService, tab.id, path, longer, old),
    () => files.writeFileBase64(tab.id, path, btoa(longer)),
  ]) {
    await assert.rejects(write, /EFBIG.*The old content was put back/);
    assert.deepEqual([readFileSync(path), readFileSync(link)], [old, old]);
  }
  await assert.rejects(
    overwriteFile(terminalService, tab.id, fresh, longer, undefined),
    /EFBIG.*may be incomplete/,
  );
});

test('the old content outlives a connection that is lost within the write', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const path = join(directory, 'file');
  const old = Buffer.from('old\n');
  for (const method of ['writeFile', 'writeFileBytes', 'readFile'] as const) {
    t.mock.method(terminalService, method, async () => {
      throw new Error('No response from server');
    });
  }
  await assert.rejects(overwriteFile(terminalService, tab.id, path, 'new', old), ({ message }: Error) => {
    const copy = /may be incomplete now: .* old content in (.*)$/.exec(message)![1]!;
    assert.deepEqual(readFileSync(copy), old);
    return true;
  });
});

test('texts that are written to one file at once do not mix, and a pipe holds up nobody', async (t) => {
  const { terminals, close } = await openTestTabs();
  t.after(close);
  const directory = temporaryDirectory(t);
  const texts = ['a'.repeat(900_000), 'b'.repeat(300_000)];
  execFileSync('mkfifo', [join(directory, 'pipe')]);
  for (const id of ['local', 'alice']) {
    const path = join(directory, id);
    const write = (text: string) => overwriteFile(terminals, id, path, text, undefined);
    for (let round = 0; round < 3; round++) {
      await Promise.all(texts.map(write));
      assert.ok(texts.includes(readFileSync(path, 'utf8')), id);
    }
    const writing = overwriteFile(terminals, id, join(directory, 'pipe'), 'x', undefined);
    await assert.rejects(writing, /is a pipe or a device/);
  }
});
