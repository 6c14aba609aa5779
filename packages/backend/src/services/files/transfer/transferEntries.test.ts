import assert from 'node:assert/strict';
import {
  appendFileSync,
  readdirSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { ConflictStrategy, FileTransferProgress } from '@tovrel/shared/terminals/fileTransfers.ts';
import { openTestTabs, type TestTabs } from '@tovrel/testing/testTabs.ts';
import { makePlaces, readTree, type Tree } from '@tovrel/testing/testTrees.ts';
import { FileSystemService } from '../FileSystemService.ts';

const HARD_NAMES: Tree = {
  'a b/': '',
  'a b/ blanks around ': 'blanks',
  "a b/it's": 'quote',
  'a b/back\\slash': 'backslash',
  'a b/"double"': 'double quote',
  'a b/line\nbreak': 'line break',
  'a b/ends in a break\n/': '',
  'a b/ends in a break\n/inside': 'below a line break',
  'a b/-rf': 'hyphen',
  'a b/~': 'tilde',
  'a b/$(touch x)`;': 'shell',
  'a b/üñí ☃': 'not ASCII',
  'a b/empty': '',
  'a b/nothing here/': '',
  [`a b/${'n'.repeat(250)}`]: 'long name',
  'a b/large': 'x'.repeat(3 * 1024 * 1024 + 7),
};

const ROADS = [
  ['local', 'local'],
  ['local', 'alice'],
  ['alice', 'local'],
  ['alice', 'bob'],
  ['alice', 'alice'],
] as const;

/** Where a move has to copy. */
const BETWEEN_LOGINS = ROADS.filter(([source, target]) => source !== target);

const CONFLICTS: {
  title: string;
  strategy?: ConflictStrategy;
  source: Tree;
  paths: string[];
  target: Tree;
  /** What the target holds in the end, or the failure that leaves it as it was. */
  expected: Tree | string;
}[] = [
  {
    title: 'a taken name is refused unless told otherwise',
    source: { 'report.txt': 'new' },
    paths: ['report.txt'],
    target: { 'report.txt': 'old' },
    expected: 'Target path already exists: TO/report.txt',
  },
  {
    title: 'overwriting merges directories and replaces what has another kind',
    strategy: 'overwrite',
    source: { 'd/same': 'new', 'd/file': 'now a file', 'd/dir/inside': 'now a directory', 'd/void': '' },
    paths: ['d'],
    target: { 'd/same': 'old, longer', 'd/file/x': 'x', 'd/dir': 'x', 'd/void/x': 'x', 'd/other': 'kept' },
    expected: {
      'd/': '',
      'd/same': 'new',
      'd/file': 'now a file',
      'd/dir/': '',
      'd/dir/inside': 'now a directory',
      'd/void': '',
      'd/other': 'kept',
    },
  },
  {
    title: 'renaming takes the first free number, also beside names of the same batch',
    strategy: 'rename',
    source: { 'report.txt': 'new', 'sub/report.txt': 'second', 'photos.d/x': 'x' },
    paths: ['report.txt', 'sub/report.txt', 'photos.d', 'report.txt'],
    target: { 'report.txt': 'old', 'report (1).txt': 'older', 'photos.d': 'file' },
    expected: {
      'report.txt': 'old',
      'report (1).txt': 'older',
      'report (2).txt': 'new',
      'report (3).txt': 'second',
      'photos.d': 'file',
      'photos (1).d/': '',
      'photos (1).d/x': 'x',
    },
  },
  {
    title: 'two sources for one name are refused',
    strategy: 'overwrite',
    source: { 'report.txt': 'new', 'sub/report.txt': 'second' },
    paths: ['report.txt', 'sub/report.txt'],
    target: {},
    expected: 'Duplicate target path in transfer batch: TO/report.txt',
  },
  {
    title: 'nothing is copied when one source is missing',
    source: { 'report.txt': 'new' },
    paths: ['report.txt', 'gone'],
    target: {},
    expected: 'Source path not found: FROM/gone',
  },
  {
    title: 'a name that would leave the target directory is refused',
    source: { 'sub/x': 'x' },
    paths: ['sub/..'],
    target: {},
    expected: 'Invalid source path: FROM/sub/..',
  },
];

describe('transfers between tabs', () => {
  let tabs: TestTabs;
  let files: FileSystemService;
  before(async () => {
    tabs = await openTestTabs();
    files = new FileSystemService(tabs.terminals);
  });
  after(() => tabs.close());

  for (const [source, target] of ROADS) {
    test(`a tree keeps every name and byte from ${source} to ${target}`, async (t) => {
      const { from, to } = makePlaces(t, HARD_NAMES);
      const reports: FileTransferProgress[] = [];
      const result = await files.transferEntries(source, [join(from, 'a b')], target, to, {
        transferId: 'one',
        onProgress: (progress) => reports.push(progress),
      });

      assert.deepEqual(readTree(to), readTree(from));
      const contents = Object.entries(HARD_NAMES).filter(([path]) => !path.endsWith('/'));
      const totalBytes = contents.reduce((sum, [, content]) => sum + Buffer.byteLength(content, 'latin1'), 0);
      const totalFiles = contents.length;
      assert.deepEqual(result, { mode: 'copy', totalBytes, transferredFiles: totalFiles, totalFiles });

      const common = { transferId: 'one', mode: 'copy', totalBytes, totalFiles };
      const start = { ...common, bytesTransferred: 0, transferredFiles: 0, eof: false };
      const end = { ...common, bytesTransferred: totalBytes, transferredFiles: totalFiles, eof: true };
      assert.deepEqual([reports[0], reports.at(-1)], [start, end]);
      assert.equal(reports.filter(({ eof }) => eof).length, 1);
    });
  }

  for (const { title, strategy: conflictStrategy, source, paths, target, expected } of CONFLICTS) {
    test(title, async (t) => {
      for (const [sourceTab, targetTab] of ROADS) {
        const { from, to } = makePlaces(t, source, target);
        const sourcePaths = paths.map((path) => `${from}/${path}`);
        const transfer = files.transferEntries(sourceTab, sourcePaths, targetTab, to, { conflictStrategy });
        const road = `${sourceTab} to ${targetTab}`;
        if (typeof expected === 'string') {
          const message = expected.replace('TO', to).replace('FROM', from);
          await assert.rejects(transfer, { message }, road);
          assert.deepEqual(readTree(to), readTree(makePlaces(t, target).from), road);
        } else {
          await transfer;
          assert.deepEqual(readTree(to), expected, road);
        }
      }
    });
  }

  test('a name that Windows would read as a path, a stream or a device is refused', async (t) => {
    t.mock.method(tabs.terminals, 'getRemoteOs', (id: string) => (id === 'alice' ? 'windows' : 'unix'));
    for (const name of ['a\\b', 'app:1.log', 'why?', 'NUL', 'aux.h', 'end.']) {
      const { from, to } = makePlaces(t, { [`d/${name}`]: 'x' });
      const moving = files.transferEntries('local', [join(from, 'd')], 'alice', to, { mode: 'move' });
      await assert.rejects(moving, ({ message }: Error) => message.includes(name));
      assert.deepEqual([readTree(from), readTree(to)], [{ 'd/': '', [`d/${name}`]: 'x' }, {}]);
    }
  });

  test('a directory is copied below itself as it was', async (t) => {
    const { from } = makePlaces(t, { 'a/b/x': 'x' });
    for (const [source, target] of ROADS) {
      const options = { conflictStrategy: 'overwrite' } as const;
      await files.transferEntries(source, [join(from, 'a')], target, join(from, 'a/b'), options);
      assert.deepEqual(readTree(join(from, 'a/b')), { x: 'x', 'a/': '', 'a/b/': '', 'a/b/x': 'x' });
      rmSync(join(from, 'a/b/a'), { recursive: true });
    }
  });

  test('a move onto its own place changes nothing', async (t) => {
    const { from } = makePlaces(t, { 'a/x': 'x' });
    for (const [source, target] of ROADS) {
      const options = { mode: 'move', overwrite: true };
      const result = await files.transferEntries(source, [join(from, 'a')], target, from, options);
      assert.deepEqual(result, { mode: 'move', totalBytes: 0, transferredFiles: 0, totalFiles: 0 });
      assert.deepEqual(readTree(from), { 'a/': '', 'a/x': 'x' });
    }
  });

  test('a move within one machine keeps entries as they are, and copies them all where it cannot rename one', async (t) => {
    const { terminals } = tabs;
    const { renamePath } = terminals;
    for (const tab of ['local', 'alice']) {
      const { from, to } = makePlaces(t, { 'd/x': 'x', 'd/e/': '', other: 'y' });
      symlinkSync('e', join(from, 'd/link'));
      utimesSync(join(from, 'd/x'), 0, 0);
      const paths = ['d', 'other'].map((name) => join(from, name));
      const { transferredFiles } = await files.transferEntries(tab, paths, tab, to, { mode: 'move' });
      assert.equal(transferredFiles, 2);
      assert.deepEqual(readdirSync(from), []);
      assert.equal(readlinkSync(join(to, 'd/link')), 'e');
      assert.equal(statSync(join(to, 'd/x')).mtimeMs, 0);

      rmSync(join(to, 'd/link'));
      const before = readTree(to);
      const onOtherDisk = join(to, 'other');
      const renaming = t.mock.method(
        terminals,
        'renamePath',
        async (id: string, path: string, target: string) => {
          if (path === onOtherDisk) throw new Error('EXDEV');
          return renamePath.call(terminals, id, path, target);
        },
      );
      const back = [join(to, 'd'), onOtherDisk];
      await files.transferEntries(tab, back, tab, from, { mode: 'move' });
      renaming.mock.restore();
      assert.deepEqual([readTree(from), readTree(to)], [before, {}]);
      assert.notEqual(statSync(join(from, 'd/x')).mtimeMs, 0);
    }
  });

  test('a move removes nothing that it did not copy', async (t) => {
    const { terminals } = tabs;
    const { deletePath } = terminals;
    for (const [source, target] of BETWEEN_LOGINS) {
      const { from, to } = makePlaces(t, { 'd/x': 'x' });
      // Somebody writes into the directory after the last look at it.
      const removing = t.mock.method(terminals, 'deletePath', (...args: Parameters<typeof deletePath>) => {
        writeFileSync(join(from, 'd/late'), 'late');
        return deletePath.apply(terminals, args);
      });
      const move = files.transferEntries(source, [join(from, 'd')], target, to, { mode: 'move' });
      await assert.rejects(move, /Everything was copied, but/);
      removing.mock.restore();
      assert.deepEqual(readTree(from), { 'd/': '', 'd/late': 'late' });
    }
  });

  test('a move leaves nothing behind but what a link leads to', async (t) => {
    for (const [source, target] of BETWEEN_LOGINS) {
      const { from, to } = makePlaces(t, { 'd/e/f': 'f', 'd/empty/': '', file: 'x', 'elsewhere/y': 'y' });
      symlinkSync('elsewhere', join(from, 'link'));
      symlinkSync('../file', join(from, 'd/to-file'));
      const paths = ['d', 'link'].map((name) => join(from, name));
      await files.transferEntries(source, paths, target, to, { mode: 'move' });
      assert.deepEqual(readTree(from), { file: 'x', 'elsewhere/': '', 'elsewhere/y': 'y' });
      assert.deepEqual(readTree(to), {
        'd/': '',
        'd/e/': '',
        'd/e/f': 'f',
        'd/empty/': '',
        'd/to-file': 'x',
        'link/': '',
        'link/y': 'y',
      });
    }
  });

  test('what leads to no file is left out of a copy and stops a move', async (t) => {
    for (const [source, target] of BETWEEN_LOGINS) {
      const { from, to } = makePlaces(t, { 'd/x': 'x' });
      const garbled = Buffer.from(`${from}/d/caf\xe9`, 'latin1');
      for (const [entry, reason, create] of [
        ['dangling', 'that leads to no file', (path: string) => symlinkSync('/nowhere', path)],
        ['caf\ufffd', 'whose name is not UTF-8', () => writeFileSync(garbled, 'coffee')],
      ] as const) {
        const path = `${from}/d/${entry}`;
        create(path);
        const { notice } = await files.transferEntries(source, [join(from, 'd')], target, to);
        assert.equal(notice, `Left out 1 entry ${reason}: ${path}`);
        assert.deepEqual(readTree(to), { 'd/': '', 'd/x': 'x' });
        await assert.rejects(files.transferEntries(source, [join(from, 'd')], target, to, { mode: 'move' }), {
          message: `Cannot move an entry ${reason}: ${path}`,
        });
        rmSync(join(to, 'd'), { recursive: true });
        rmSync(entry === 'dangling' ? path : garbled);
      }
    }
  });

  test('a move keeps sources that change while they are copied', async (t) => {
    const changes: [path: string, change: (path: string) => void][] = [
      ['d', (path) => appendFileSync(join(path, 'log'), 'second line\n')],
      // As databases and disk images change.
      [
        'image',
        (path) => {
          writeFileSync(path, 'B');
          utimesSync(path, 0, 0);
        },
      ],
    ];
    for (const [name, change] of changes) {
      const { from, to } = makePlaces(t, { 'd/log': 'first line\n', image: 'A', other: 'x' });
      const paths = ['other', name].map((path) => join(from, path));
      const move = files.transferEntries('alice', paths, 'local', to, {
        mode: 'move',
        onProgress: ({ transferredFiles, eof }) => {
          if (transferredFiles === 2 && !eof) change(join(from, name));
        },
      });
      await assert.rejects(move, /the sources were kept/, name);
      assert.deepEqual(Object.keys(readTree(from)).sort(), ['d/', 'd/log', 'image', 'other']);
    }
  });

  test('two moves into one directory at once lose nothing', async (t) => {
    for (const [source, target] of ROADS) {
      for (const conflictStrategy of ['rename', 'error', 'overwrite'] as const) {
        const { from, to } = makePlaces(t, { 'a/x.log': 'A', 'b/x.log': 'B' });
        const outcomes = await Promise.allSettled(
          ['a', 'b'].map((name) => {
            const path = join(from, name, 'x.log');
            return files.transferEntries(source, [path], target, to, { mode: 'move', conflictStrategy });
          }),
        );
        const contents = [...Object.values(readTree(from)), ...Object.values(readTree(to))];
        const road = `${source} to ${target}, ${conflictStrategy}`;
        const moved = outcomes.filter(({ status }) => status === 'fulfilled').length;
        // On a busy machine one may have ended before the other began, which then replaces it as it was asked to.
        if (conflictStrategy === 'overwrite' && moved === 2) continue;
        assert.deepEqual(contents.filter((content) => content !== '').sort(), ['A', 'B'], road);
        assert.equal(moved, conflictStrategy === 'rename' ? 2 : 1, road);
      }
    }
  });

  test('of two copies onto one directory at once, the second is refused at once and can be repeated', async (t) => {
    for (const [source, target] of ROADS) {
      const { from, to } = makePlaces(t, { 'd/': '', 'd/a': 'A', 'd/b': 'B' });
      const copy = () => files.transferEntries(source, [join(from, 'd')], target, to, { overwrite: true });
      const held = t.mock.method(tabs.terminals, 'createDirectory', async (id: string, path: string) => {
        held.mock.restore();
        const message = `Another transfer is writing to the target path: ${join(to, 'd')}`;
        await assert.rejects(copy(), { message });
        return tabs.terminals.createDirectory(id, path);
      });
      await copy();
      assert.equal(held.mock.callCount(), 1);
      assert.deepEqual(readTree(to), readTree(from));
      assert.equal((await copy()).transferredFiles, 2);
    }
  });

  // The server is this machine, which the addresses of the tabs suggest but cannot prove.
  for (const [source, target] of ROADS) {
    test(`no transfer from ${source} to ${target} destroys its own sources`, async (t) => {
      const { from, to } = makePlaces(t, { 'a/a': 'x', 'a/b/b/y': 'y', 'c/d/z': 'z' }, { 'd/': '' });
      const before = readTree(from);
      const alias = join(from, '../alias');
      symlinkSync(join(from, 'c'), alias);
      symlinkSync(join(from, 'c/d/z'), join(to, 'd/z'));
      const attempts: [mode: 'copy' | 'move', path: string, directory: string, failure: RegExp][] = [
        ['copy', 'a/a', join(from, 'a'), /^Source and target are identical/],
        ['copy', 'a/a', from, /^Cannot replace a source/],
        ['move', 'a/a', from, /^Cannot replace a source/],
        ['move', 'a', join(from, 'a/b'), /^Cannot move directory into itself/],
        ['move', 'c/d', alias, /identical|the same file/],
        ['move', 'c/d', to, /^Cannot move an entry onto a link/],
      ];
      for (const [mode, path, directory, message] of attempts) {
        const options = { mode, overwrite: true };
        const transfer = files.transferEntries(source, [join(from, path)], target, directory, options);
        await assert.rejects(transfer, { message }, `${mode} ${path}`);
        assert.deepEqual(readTree(from), before, `${mode} ${path}`);
      }
    });
  }

  test('a move onto itself is noticed on a machine that was not known to be the same', async (t) => {
    const { from } = makePlaces(t, { 'd/x': 'x', file: 'y' });
    const before = readTree(from);
    for (const name of ['d', 'file']) {
      const options = { mode: 'move', overwrite: true };
      const move = files.transferEntries('local', [join(from, name)], 'elsewhere', from, options);
      await assert.rejects(move, { message: `Source and target are identical: ${from}/${name}` });
      assert.deepEqual(readTree(from), before);
    }
  });
});
