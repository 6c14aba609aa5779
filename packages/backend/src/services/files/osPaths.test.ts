import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import {
  basenamePathForOs,
  isSameOrDescendantPath,
  joinPathForOs,
  parentPathForOs,
  pathsEqual,
} from './osPaths.ts';

type Os = RemoteOs | undefined;

test('paths are joined as their machine writes them', () => {
  const cases: [base: string, name: string, os: Os, joined: string][] = [
    ['/', 'a', 'unix', '/a'],
    ['/x/', '/a', 'unix', '/x/a'],
    ['.', 'a', 'unix', 'a'],
    ['', 'a', 'windows', 'a'],
    ['X:\\', 'a', 'windows', 'X:\\a'],
    ['X:', 'a', 'windows', 'X:\\a'],
    ['X:\\d/', 'a', 'windows', 'X:\\d\\a'],
  ];
  for (const [base, name, os, joined] of cases) assert.equal(joinPathForOs(base, name, os), joined);
});

test('a root has no last name', () => {
  const cases: [path: string, os: Os, name: string][] = [
    ['/a/b/', 'unix', 'b'],
    ['/a/b\\c', 'unix', 'b\\c'],
    ['//', undefined, ''],
    ['X:\\a/b\\', 'windows', 'b'],
    ['X:\\', 'windows', ''],
  ];
  for (const [path, os, name] of cases) assert.equal(basenamePathForOs(path, os), name);
});

test('a path leads back to the directory of its entry', () => {
  const cases: [path: string, os: Os, parent: string][] = [
    ['/a/b\\c/', 'unix', '/a/'],
    ['b', 'unix', '.'],
    ['X:\\a/b\\', 'windows', 'X:\\a/'],
  ];
  for (const [path, os, parent] of cases) assert.equal(parentPathForOs(path, os), parent);
});

test('paths are compared as their machine reads them', () => {
  const cases: [path: string, ancestor: string, os: Os, relation: 'equal' | 'below' | 'none'][] = [
    ['/a/', '/a', 'unix', 'equal'],
    ['/A', '/a', 'unix', 'none'],
    ['/a/b/c', '/a/b', 'unix', 'below'],
    ['/a/bc', '/a/b', 'unix', 'none'],
    ['/a', '/', 'unix', 'below'],
    ['X:\\Dir\\', 'x:/dir', 'windows', 'equal'],
    ['X:\\A\\b', 'x:\\a', undefined, 'below'],
    ['X:\\a', 'X:\\', 'windows', 'below'],
  ];
  for (const [path, ancestor, os, relation] of cases) {
    assert.equal(pathsEqual(path, ancestor, os), relation === 'equal', path);
    assert.equal(isSameOrDescendantPath(path, ancestor, os), relation !== 'none', path);
  }
});
