import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { lacksShares, mountShare } from '@tovrel/testing/mountShare.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { localFiles } from './localFiles.ts';

const NOBODY = 65534;
const directory = mkdtempSync(join(tmpdir(), 'tovrel-files-'));
after(() => rmSync(directory, { recursive: true }));

function place(name: string, content = ''): string {
  const path = join(directory, name);
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, content);
  return path;
}

test('lists directories first, counts digits as numbers and does not follow links', async () => {
  for (const name of ['b2', 'B10', 'a']) place(`listing/${name}`, name);
  mkdirSync(join(directory, 'listing/z'));
  chmodSync(join(directory, 'listing/z'), 0o750);
  symlinkSync('z', join(directory, 'listing/link'));

  const entries = await localFiles.listDirectory('', join(directory, 'listing'));
  assert.deepEqual(
    entries.map(({ name }) => name),
    ['z', 'a', 'b2', 'B10', 'link'],
  );
  assert.equal(entries[0]?.mode, '0750');
  assert.equal(entries[3]?.size, 3);
  assert.deepEqual([entries[4]?.isDirectory, entries[4]?.isSymbolicLink], [false, true]);
});

test('reads a file piece by piece', async () => {
  const path = place('ten', '0123456789');
  const read = async (offset: number, size: number, totalSizeHint?: number) => {
    const { chunk, ...rest } = await localFiles.readFileChunk('', path, offset, size, { totalSizeHint });
    return { text: Buffer.from(chunk).toString(), ...rest };
  };
  assert.deepEqual(await read(0, 1), { text: '0', bytesRead: 1, totalSize: 10, nextOffset: 1, eof: false });
  assert.deepEqual(await read(4, 0), {
    text: '456789',
    bytesRead: 6,
    totalSize: 10,
    nextOffset: 10,
    eof: true,
  });
  assert.deepEqual(await read(10, 5), { text: '', bytesRead: 0, totalSize: 10, nextOffset: 10, eof: true });
  assert.deepEqual(await read(8, 9, 12), {
    text: '89',
    bytesRead: 2,
    totalSize: 12,
    nextOffset: 10,
    eof: false,
  });
});

test('writes pieces into old and new files', async () => {
  const path = place('pieces', 'old content');
  await localFiles.writeFileChunk('', path, 0, 'NEW');
  assert.equal(readFileSync(path, 'utf8'), 'NEW content');
  await localFiles.writeFileChunk('', path, 0, 'ä', { truncate: true });
  assert.deepEqual(await localFiles.writeFileChunk('', path, 2, 'b', { truncate: true }), {
    writtenBytes: 1,
    nextOffset: 3,
  });
  assert.equal(readFileSync(path, 'utf8'), 'äb');

  const late = join(directory, 'late');
  await localFiles.writeFileChunk('', late, 100, 'end');
  assert.deepEqual(await localFiles.statFile('', late), {
    exists: true,
    isDirectory: false,
    size: 103,
    mode: statSync(late).mode & 0o777,
  });
});

test('deletes a link, not what it points to, and a full directory only when asked', async () => {
  const kept = place('full/kept');
  const full = join(directory, 'full');
  const link = join(directory, 'link-to-full');
  symlinkSync(full, link);
  await localFiles.deletePath('', `${link}/`, { recursive: true });
  assert.deepEqual([existsSync(link), existsSync(kept)], [false, true]);

  await assert.rejects(localFiles.deletePath('', full), { code: 'ENOTEMPTY' });
  await localFiles.deletePath('', full, { recursive: true });
  assert.deepEqual(await localFiles.statFile('', full), { exists: false, isDirectory: false });
  await assert.rejects(localFiles.deletePath('', full), { code: 'ENOENT' });
});

test('refuses to create a file over another, and to wait at the other end of a pipe', async () => {
  const path = place('taken', 'mine');
  await assert.rejects(localFiles.createFile('', path), { code: 'EEXIST' });
  assert.equal(readFileSync(path, 'utf8'), 'mine');

  const pipe = join(directory, 'pipe');
  execFileSync('mkfifo', [pipe]);
  await assert.rejects(localFiles.readFile('', pipe), /is a pipe or a device/);
  await assert.rejects(localFiles.writeFile('', pipe, 'x'), { code: 'ENXIO' });
});

test('a program that holds its log open writes on into what a save has left', async (t) => {
  const directory = temporaryDirectory(t);
  for (const [name, text] of [
    ['app.log', 'kept\n'],
    ['app.out', ''],
  ] as const) {
    const path = join(directory, name);
    const log = openSync(path, 'a');
    t.after(() => closeSync(log));
    writeSync(log, 'old\n');
    await localFiles.writeFile('', path, text);
    writeSync(log, 'new\n');
    assert.equal(readFileSync(path, 'utf8'), `${text}new\n`);
  }
});

test('a save on a network drive that tells an old size leaves nothing behind the new text', {
  skip: lacksShares,
}, async (t) => {
  const { path, served } = await mountShare(t);
  const [log, servedLog] = [path, served].map((directory) => join(directory, 'app.log')) as [string, string];
  writeFileSync(servedLog, '');
  assert.equal(statSync(log).size, 0);
  writeFileSync(servedLog, 'a long text by another machine');
  await localFiles.writeFile('', log, 'short');
  assert.equal(readFileSync(servedLog, 'utf8'), 'short');
});

test('a file that its owner has protected is not replaced either', async (t) => {
  const path = join(temporaryDirectory(t), 'protected');
  writeFileSync(path, 'old', { mode: 0o444 });
  if (process.getuid?.() === 0) {
    // Root may write everything.
    for (const owned of [path, dirname(path)]) chownSync(owned, NOBODY, 0);
    process.seteuid!(NOBODY);
  }
  const saving = localFiles.writeFile('', path, 'new');
  await assert.rejects(saving, { code: 'EACCES' }).finally(() => process.seteuid?.(process.getuid!()));
  assert.equal(readFileSync(path, 'utf8'), 'old');
});

test('a rename replaces nothing', async () => {
  const source = place('renamed/old', 'mine');
  const taken = place('renamed/taken', 'precious');
  const link = join(directory, 'renamed/link');
  symlinkSync('nowhere', link);
  const folder = dirname(place('folder/file'));
  for (const path of [taken, link]) {
    for (const renamed of [source, folder]) {
      await assert.rejects(localFiles.renamePath('', renamed, path), {
        message: `Path already exists: ${path}`,
      });
    }
  }
  await assert.rejects(localFiles.renamePath('', source, join(directory, 'renamed/missing/new')), {
    code: 'ENOENT',
  });
  await localFiles.renamePath('', source, source);
  await localFiles.renamePath('', source, join(directory, 'renamed/new'));
  assert.deepEqual(readdirSync(join(directory, 'renamed')), ['link', 'new', 'taken']);
  assert.deepEqual(
    ['new', 'taken'].map((name) => readFileSync(join(directory, 'renamed', name), 'utf8')),
    ['mine', 'precious'],
  );
});

test('copies a whole file and reports its progress', async () => {
  const source = place('large', 'x'.repeat(1_200_000));
  const target = join(directory, 'new/place/copy');
  const progress: number[] = [];
  await localFiles.downloadFileToLocalPath('', source, target, {
    onProgress: ({ bytesTransferred, eof }) => progress.push(eof ? -bytesTransferred : bytesTransferred),
  });
  assert.deepEqual(readFileSync(target), readFileSync(source));
  assert.deepEqual(progress, [524_288, 1_048_576, -1_200_000, -1_200_000]);
});

test('a disk image takes no more room as a copy', async () => {
  const source = place('image', 'boot');
  truncateSync(source, 50_000_000);
  appendFileSync(source, 'end');
  truncateSync(source, 60_000_000);
  const target = join(directory, 'image-copy');
  await localFiles.uploadFileFromLocalPath('', source, target);
  assert.ok(readFileSync(target).equals(readFileSync(source)));
  assert.ok(statSync(target).blocks * 512 < 2_000_000);
});

test('nothing of the old content shows through the holes of a copy that is written in place', async (t) => {
  const source = join(temporaryDirectory(t), 'source');
  writeFileSync(source, 'start');
  truncateSync(source, 2_000_000);
  const target = join(temporaryDirectory(t), 'target');
  writeFileSync(target, Buffer.alloc(3_000_000, 'old'));
  // Nobody but root can put another file beside it.
  chmodSync(target, 0o666);
  chmodSync(dirname(source), 0o755);
  chmodSync(dirname(target), 0o555);
  if (process.getuid?.() === 0) process.seteuid!(NOBODY);
  const copying = localFiles.uploadFileFromLocalPath('', source, target);
  await copying.finally(() => process.seteuid?.(process.getuid!()));
  assert.ok(readFileSync(target).equals(readFileSync(source)));
  chmodSync(dirname(target), 0o755);
});

test('a copy that fails leaves no half file, and an earlier target as it was', async () => {
  const source = place('source', 'x'.repeat(1_200_000));
  const target = place('target', 'precious');
  const link = join(directory, 'link-to-target');
  symlinkSync(target, link);
  const outcomes = await Promise.allSettled([
    localFiles.uploadFileFromLocalPath('', join(directory, 'missing'), target),
    localFiles.uploadFileFromLocalPath('', directory, target),
    localFiles.uploadFileFromLocalPath('', source, target, { signal: AbortSignal.abort() }),
    localFiles.uploadFileFromLocalPath('', link, target),
  ]);
  assert.ok(outcomes.every(({ status }) => status === 'rejected'));
  assert.equal(readFileSync(target, 'utf8'), 'precious');

  const dangling = join(directory, 'dangling');
  symlinkSync('not-yet', dangling);
  const before = readdirSync(directory);
  for (const path of [target, join(directory, 'fresh'), dangling]) {
    const abort = new AbortController();
    const copy = localFiles.uploadFileFromLocalPath('', source, path, {
      signal: abort.signal,
      onProgress: () => abort.abort(),
    });
    await assert.rejects(copy, { name: 'AbortError' });
  }
  assert.equal(readFileSync(target, 'utf8'), 'precious');
  assert.deepEqual(readdirSync(directory), before);
  await localFiles.uploadFileFromLocalPath('', target, dangling);
  assert.equal(readFileSync(join(directory, 'not-yet'), 'utf8'), 'precious');
});

test('a new copy has the access rights of its source, an earlier file keeps its own', async () => {
  const source = place('script', 'new');
  const target = place('earlier', 'old');
  const copy = join(directory, 'copied-script');
  chmodSync(source, 0o4750);
  chmodSync(target, 0o600);
  for (const path of [target, copy]) await localFiles.uploadFileFromLocalPath('', source, path);
  assert.deepEqual(
    [target, copy].map((path) => [readFileSync(path, 'utf8'), statSync(path).mode & 0o7777]),
    [
      ['new', 0o600],
      ['new', 0o750 & ~process.umask()],
    ],
  );
});
