import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openTestTabs } from '@tovrel/testing/testTabs.ts';
import { makePlaces, readTree } from '@tovrel/testing/testTrees.ts';
import { FileSystemService } from '../FileSystemService.ts';

const tabs = await openTestTabs();
after(() => tabs.close());
const files = new FileSystemService(tabs.terminals);
const overwrite = { conflictStrategy: 'overwrite' } as const;
const rightsOf = (path: string) => statSync(path).mode & 0o777;

for (const [source, target] of [
  ['local', 'local'],
  ['local', 'alice'],
  ['alice', 'local'],
  ['alice', 'elsewhere'],
]) {
  const road = `from ${source} to ${target}`;

  test(`${road}, a backslash is a letter`, async (t) => {
    const tree = {
      'p/': '',
      'p/\\../': '',
      'p/\\../\\../': '',
      'p/\\../\\../victim': 'new',
      'p/\\': 'one',
      'p/\\a': 'two',
      'p/a': 'three',
    };
    const { from, to } = makePlaces(t, tree, { 'p/kept': 'kept' });
    await files.transferEntries(source, [join(from, 'p')], target, to, { ...overwrite, mode: 'move' });
    assert.deepEqual(readTree(to), { ...tree, 'p/kept': 'kept' });
    assert.deepEqual(readdirSync(join(to, '..')).sort(), ['from', 'to']);
  });

  test(`${road}, new entries get the source's rights and replaced ones keep their own`, async (t) => {
    const long = `d/${'n'.repeat(250)}`;
    const many = Object.fromEntries(
      Array.from({ length: 40 }, (_, index) => [`d/own/${index}`, `file ${index}`]),
    );
    const { from, to } = makePlaces(
      t,
      { ...many, 'd/script': 'x', 'd/empty': '', [long]: 'new', 'd/linked': 'new' },
      { [long]: 'old', real: 'old' },
    );
    const rights = {
      'd/own': 0o700,
      'd/own/0': 0o600,
      'd/own/9': 0o600,
      'd/script': 0o700,
      'd/empty': 0o600,
    };
    for (const [path, mode] of Object.entries(rights)) chmodSync(join(from, path), mode);
    chmodSync(join(to, long), 0o640);
    symlinkSync('../real', join(to, 'd/linked'));
    await files.transferEntries(source, [join(from, 'd')], target, to, overwrite);
    for (const [path, mode] of Object.entries({ ...rights, [long]: 0o640 }))
      assert.equal(rightsOf(join(to, path)), mode, path);
    assert.ok(lstatSync(join(to, 'd/linked')).isSymbolicLink());
    assert.deepEqual(readTree(to), { ...readTree(from), real: 'new' });
  });

  test(`${road}, a file that the system makes up without a size arrives with its content`, async (t) => {
    const { to } = makePlaces(t, {}, { 'version/': '' });
    // The first replaces a directory, the second a file.
    for (let time = 0; time < 2; time++) {
      await files.transferEntries(source, ['/proc/version'], target, to, overwrite);
      assert.deepEqual(readTree(to), { version: readFileSync('/proc/version', 'utf8') });
      assert.ok(rightsOf(join(to, 'version')) & 0o200, 'only root could have written it');
    }
  });

  test(`${road}, no directory that holds a source makes room, however it is named`, async (t) => {
    const tree = { 'app/': '', 'app/app': 'program', 'app/other': 'other' };
    const { from, to } = makePlaces(t, tree);
    symlinkSync(from, join(to, 'link'));
    symlinkSync(join(from, 'app'), join(to, 'inside'));
    const ways = [
      [join(from, 'app/app'), join(to, 'link')],
      [join(from, 'app/app'), `${from}/app/..`],
      [join(from, 'app/app'), from],
      [join(to, 'inside/app'), from],
    ];
    for (const [path, directory] of ways) {
      await assert.rejects(
        files.transferEntries(source, [path], target, directory, overwrite),
        /Cannot replace a source/,
        directory,
      );
      assert.deepEqual(readTree(from), tree);
    }
  });

  test(`${road}, pipes and links that lead nowhere are left out of a copy and stop a move`, async (t) => {
    const { from, to } = makePlaces(t, { 'd/file': 'x' });
    const directory = join(from, 'd');
    execFileSync('mkfifo', [join(directory, 'pipe')]);
    // Within one machine they go along.
    if (source !== target)
      await assert.rejects(
        files.transferEntries(source, [directory], target, to, { mode: 'move' }),
        /Cannot move.*pipe/,
      );
    await assert.rejects(
      files.transferEntries(source, [join(directory, 'pipe')], target, to),
      /pipe or a device/,
    );
    writeFileSync(join(from, 'pipe'), 'x');
    execFileSync('mkfifo', [join(to, 'pipe')]);
    await assert.rejects(
      files.transferEntries(source, [join(from, 'pipe')], target, to, overwrite),
      /pipe or a device/,
    );
    rmSync(join(to, 'pipe'));
    symlinkSync('loop', join(directory, 'loop'));
    symlinkSync('file/x', join(directory, 'through'));
    const { notice } = await files.transferEntries(source, [directory], target, to);
    assert.match(notice ?? '', /^Left out 3 entries/);
    assert.deepEqual(readTree(to), { 'd/': '', 'd/file': 'x' });
    assert.ok(existsSync(join(directory, 'pipe')));
  });
}

test('a copy between two hosts holds nothing that the start files of a shell print', async (t) => {
  const { from, to } = makePlaces(t, { large: 'x'.repeat(3 * 1024 * 1024) });
  await files.writeTextFile('alice', '~/.bashrc', 'echo Welcome; cat() { echo changed; }');
  t.after(() => files.deletePath('alice', '~/.bashrc'));
  await files.transferEntries('alice', [join(from, 'large')], 'bob', to);
  assert.ok(readFileSync(join(to, 'large')).equals(readFileSync(join(from, 'large'))));
});

test('what somebody else puts on this machine under the name of a copy just before it is kept', async (t) => {
  const { from, to } = makePlaces(t, { x: 'ours' });
  const { renamePath } = tabs.terminals;
  t.mock.method(tabs.terminals, 'renamePath', (...args: Parameters<typeof renamePath>) => {
    writeFileSync(args[2], 'theirs', { flag: 'wx' });
    return renamePath.apply(tabs.terminals, args);
  });
  await assert.rejects(files.transferEntries('local', [join(from, 'x')], 'local', to), /already exists/);
  assert.deepEqual(readTree(to), { x: 'theirs' });
});

test('a target that knows no letter case is not given two names that it takes for one', async (t) => {
  const { from, to } = makePlaces(t, { 'd/x.h': 'lower', 'd/X.h': 'upper' }, { 'd/': '' });
  const before = readTree(from);
  const paths = Object.keys(before).map((name) => join(from, name));
  const fold = (value: unknown) =>
    typeof value === 'string' && value.startsWith(to) ? to + value.slice(to.length).toLowerCase() : value;
  for (const method of [
    'statFile',
    'createFile',
    'createDirectory',
    'uploadFileFromLocalPath',
    'renamePath',
    'deletePath',
  ] as const) {
    const original = tabs.terminals[method];
    t.mock.method(tabs.terminals, method, (...args: unknown[]) =>
      Reflect.apply(original, tabs.terminals, args.map(fold)),
    );
  }
  for (const sources of [paths.slice(0, 1), paths.slice(1)]) {
    const move = files.transferEntries('local', sources, 'local', to, { ...overwrite, mode: 'move' });
    await assert.rejects(move, /cannot hold both/);
    assert.deepEqual([readTree(from), readTree(to)], [before, { 'd/': '' }]);
  }
});

test('a copy counts where a file that is open for reading only cannot be synced, unless that tells of a loss', async (t) => {
  const { from, to } = makePlaces(t, { x: 'new' }, { x: 'old' });
  const copyTo = (target: string) => files.transferEntries('local', [join(from, 'x')], target, to, overwrite);
  await using file = await open(join(from, 'x'));
  const { SFTP } = createRequire(import.meta.url)('ssh2/lib/protocol/SFTP.js');
  let answer: { code: unknown };
  t.mock.method(Object.getPrototypeOf(file), 'sync', () => Promise.reject(answer));
  t.mock.method(SFTP.prototype, 'ext_openssh_fsync', (_handle: Buffer, done: (error: unknown) => void) =>
    done(answer),
  );
  // As the system and a server say that it is not permitted, that the file is not open so, and, as through SSHFS, that the disk
  // fails.
  for (const [target, codes] of Object.entries({ local: ['EACCES', 'EBADF', 'EPERM'], alice: [3, 2, 4] })) {
    const [refused, notOpen, lost] = codes.map((code) => Object.assign(new Error(`${code}`), { code }));
    for (answer of [refused!, notOpen!]) await copyTo(target);
    answer = lost!;
    await assert.rejects(copyTo(target), new RegExp(`${answer.code}$`));
  }
});

test('a copy that finds no room leaves the old content, also under the longest name', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const name = 'n'.repeat(250);
  const { from, to } = makePlaces(t, { [name]: 'x'.repeat(100_000) }, { [name]: 'old' });
  const limit = (bytes: string) => execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`]);
  limit('50000');
  t.after(() => limit('unlimited'));
  for (const source of ['local', 'alice']) {
    await assert.rejects(files.transferEntries(source, [join(from, name)], 'local', to, overwrite), /EFBIG/);
    assert.deepEqual(readTree(to), { [name]: 'old' });
  }
});
