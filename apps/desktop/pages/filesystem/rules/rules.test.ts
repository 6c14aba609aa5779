/*
 * Checks the rules behind the file panel: the order of entries, path arithmetic, size and failure
 * texts, selection, and the list of transfers. Most tests run a small table of inputs against
 * exact results, so a changed rule fails on a concrete case. Nothing is mocked: the transfer model
 * takes its clock as a number, and labels come from a real `I18nStore`, which pins the wording
 * too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FileTransferTaskSnapshot } from '@tovrel/shared/terminals/fileTransfers.ts';
import { isPathMissingError } from '@tovrel/shared/terminals/isPathMissingError.ts';
import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { I18nStore } from '../../shell/i18n/I18nStore.ts';
import { sortFileSystemEntries } from './entryOrder.ts';
import { toErrorMessage } from './failures.ts';
import { formatFileSize } from './formatFileSize.ts';
import { basenameFromPath, isSameOrDescendantPath, joinPath, parentPath, typedPath } from './paths.ts';
import { NO_SELECTION, selectByClick, trimSelection } from './selection.ts';
import { sortInSlices } from './sortInSlices.ts';
import { getTransferDetailLabel, getTransferProgressLabel, transferHeaderSummary } from './transferLabels.ts';
import { buildFileSystemTransferPanelModel } from './transferPanelModel.ts';

/**
 * The path equals the name, so tests can pass a name wherever a path is wanted, provided the names
 * in one list differ. `fields` is spread last and wins over the defaults.
 */
const entry = (name: string, fields: Partial<FileSystemEntry> = {}): FileSystemEntry => ({
  name,
  path: name,
  isDirectory: false,
  isSymbolicLink: false,
  size: 0,
  ...fields,
});

test('each order breaks ties by name, and entries without a time come last', async () => {
  // The two sizes of 5 tie, so both size orders put F2.a before f10.b, 2 being less than 10. The
  // time 'never' does not parse and counts as missing. f1.z is a directory, so its type key is
  // empty, not 'z', and it closes 'type-desc'.
  const entries = [
    entry('f10.b', { size: 5, modifiedAt: '2024-01-01T00:00:00Z' }),
    entry('F2.a', { size: 5, modifiedAt: 'never' }),
    entry('f1.z', { size: 9, modifiedAt: '2025-01-01T00:00:00Z', isDirectory: true }),
  ];
  // `unknown` is not a sort mode and falls back to 'modified-desc': 2025, 2024, then the entry
  // without a time.
  const orders = {
    'name-asc': 'f1.z F2.a f10.b',
    'name-desc': 'f10.b F2.a f1.z',
    'modified-asc': 'f10.b f1.z F2.a',
    'size-desc': 'f1.z F2.a f10.b',
    'size-asc': 'F2.a f10.b f1.z',
    'type-desc': 'f10.b F2.a f1.z',
    unknown: 'f1.z f10.b F2.a',
  };
  for (const [mode, expected] of Object.entries(orders))
    assert.equal(
      (await sortFileSystemEntries(entries, mode)).map(({ name }) => name).join(' '),
      expected,
      mode,
    );
});

test('a sort in slices is as stable as one at a stroke', async () => {
  // Well above the 1024 items sorted in one step, so the list is halved five times, down to runs
  // of about 625, and merged again.
  const items = Array.from({ length: 20_001 }, (_, index) => index);
  // Gives only 101 different keys, each shared by about 198 items. A merge that took the right
  // half first on a tie would change their order and fail here.
  const compare = (left: number, right: number) => ((left * 7919) % 101) - ((right * 7919) % 101);
  assert.deepEqual(await sortInSlices(items, compare), items.toSorted(compare));
});

test('paths of both kinds of machine', () => {
  // Cutting 'C:/Users' leaves the bare drive 'C:', which gets a backslash so that it names the
  // root.
  const parents = {
    '/home/me/': '/home',
    '/home': '/',
    '/': null,
    '.': null,
    notes: '.',
    'C:/Users': 'C:\\',
    'C:\\': null,
    '\\share': '\\',
  };
  for (const [path, parent] of Object.entries(parents)) assert.equal(parentPath(path), parent, path);
  // Only a closing "/" is cut from the base, so a drive root keeps its backslash and the
  // separators end up mixed. A blank leaf gives the base back.
  assert.deepEqual(
    [joinPath('/', '/x'), joinPath('C:\\', 'x'), joinPath('.', ' x '), joinPath('/a', ' ')],
    ['/x', 'C:\\/x', 'x', '/a'],
  );
  // '../../..' climbs from '/srv/app' to '/srv' and '/', and the third step stays there, as a root
  // has no parent. The "/" that closes 'conf.d/' yields an empty step, which adds nothing.
  const typed = {
    'conf.d/': '/srv/app/conf.d',
    './x y': '/srv/app/x y',
    '../../..': '/',
    '/etc': '/etc',
    '~/x': '~/x',
    'c:\\Users': 'c:\\Users',
    '': '',
  };
  for (const [text, path] of Object.entries(typed)) assert.equal(typedPath(text, '/srv/app'), path, text);
  assert.equal(typedPath('x', ''), 'x');
  assert.deepEqual(['/a/b/', 'C:\\', '/', 'a\\b/c'].map(basenameFromPath), ['b', 'C:', '/', 'c']);
  // Both sides are compared with a closing "/", so '/ab/' does not start with '/a/'.
  assert.deepEqual(
    ['/a/b', '/a/', '/ab'].map((path) => isSameOrDescendantPath(path, '/a')),
    [true, true, false],
  );
});

test('sizes take their decimals before they are rounded', () => {
  // 10239 / 1024 is 9.999, still below 10, so it keeps two decimals and rounds to 10.00. 1048575
  // stays in KB because 1023.999 is below 1024 until it is rounded.
  const sizes = {
    '-5': '0 B',
    1023: '1023 B',
    1536: '1.50 KB',
    10239: '10.00 KB',
    10240: '10.0 KB',
    1048575: '1024 KB',
    [2000 * 1024 ** 4]: '2000 TB',
  };
  for (const [size, text] of Object.entries(sizes)) assert.equal(formatFileSize(Number(size)), text);
});

test('a failure is not taken for a missing path because of the name in it', () => {
  // The name itself contains "not found", so a refusal that merely quotes this path must not count
  // as a missing file.
  const path = '/srv/not found.html';
  assert.ok(isPathMissingError(new Error(`No such file: ${path}`), path));
  assert.ok(isPathMissingError({ code: 2 }));
  assert.ok(!isPathMissingError(new Error(`Permission denied: ${path}`), path));
  assert.deepEqual([new Error(' '), 42, 'disk full'].map(toErrorMessage), [
    'Operation failed.',
    'Operation failed.',
    'disk full',
  ]);
});

test('clicks select, toggle and span from the anchor', () => {
  const shown = [...'abcde'].map((name) => entry(name));
  let selection = NO_SELECTION;
  // Each click builds on the selection before it. The first range has no anchor and selects 'c'
  // alone. Toggling 'c' off still makes it the anchor, so the next range runs from 'c' to 'e', and
  // the last from the same 'c' back to 'a'.
  const clicks = [
    ['c', { range: true }, 'c'],
    ['b', { toggle: true }, 'bc'],
    ['c', { toggle: true }, 'b'],
    ['e', { range: true }, 'cde'],
    ['a', { range: true }, 'abc'],
  ] as const;
  for (const [path, keys, expected] of clicks) {
    selection = selectByClick(selection, shown, path, keys);
    assert.equal(selection.selectedPaths.join(''), expected);
  }
  // The anchor 'c' is no longer shown, so it moves to the first path that is kept.
  assert.deepEqual(trimSelection(selection, [shown[1]]), { selectedPaths: ['b'], selectionAnchorPath: 'b' });
});

test("a panel lists its tab's transfers, the agent's, and for seven seconds those that have ended", () => {
  // The cast lets a task go without byte totals and terminal names, which sends the labels to
  // their fallbacks.
  const task = (id: string, fields: Partial<FileTransferTaskSnapshot>) =>
    ({
      id,
      origin: 'user',
      status: 'running',
      sourceTerminalId: 'B',
      targetTerminalId: 'C',
      targetDirPath: '/srv',
      itemNames: ['a', 'b'],
      transferredFiles: 0,
      createdAt: 1,
      updatedAt: 1000,
      ...fields,
    }) as FileTransferTaskSnapshot;
  const tasks = [
    task('t10', { sourceTerminalId: 'A', status: 'queued' }),
    task('t2', { targetTerminalId: 'A', cancelRequested: true }),
    task('foreign', {}),
    task('agent', { origin: 'agent' }),
    task('ended', { origin: 'agent', status: 'success' }),
  ];
  const outline = (now: number) =>
    buildFileSystemTransferPanelModel(tasks, 'A', now).sections.map(
      (section) => `${section.kind} ${section.tasks.map(({ id }) => id)}`,
    );
  // `updatedAt` is 1000, so at 8000 the ended task is exactly 7000 ms old and still listed; one
  // millisecond later it is gone. All tasks share one `createdAt`, so the ids decide, and t2
  // precedes t10.
  assert.deepEqual(outline(8000), ['current t2,t10', 'background agent', 'recent ended']);
  assert.equal(outline(8001).length, 2);
  const t = new I18nStore().t.filesystem;
  // The agent's running task counts under both running and background. The ended one is left out
  // while others are active.
  assert.equal(
    transferHeaderSummary(t, buildFileSystemTransferPanelModel(tasks, 'A', 0)),
    '2 running · 1 queued · 1 background',
  );
  assert.equal(getTransferDetailLabel(t, tasks[0]), 'Waiting for transfer slot · A -> C · /srv');
  assert.equal(getTransferDetailLabel(t, tasks[1]), 'Cancelling...');
  assert.equal(getTransferProgressLabel(tasks[0]), '0/2');
});
