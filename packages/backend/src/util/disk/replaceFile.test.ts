import assert from 'node:assert/strict';
import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { replaceFileSync } from './replaceFile.ts';

test('only the text of a file changes: its rights and the link to it stay', (t) => {
  const directory = temporaryDirectory(t);
  const file = join(directory, 'made', 'on the way', 'real.json');
  replaceFileSync(file, 'first');
  chmodSync(file, 0o666);
  const link = join(directory, 'link.json');
  symlinkSync(file, link);

  replaceFileSync(link, 'second', { flush: true });
  assert.equal(readFileSync(file, 'utf8'), 'second');
  assert.equal(statSync(file).mode & 0o777, 0o666);
  assert.ok(lstatSync(link).isSymbolicLink());
});

test('a failure leaves no draft behind', (t) => {
  const directory = temporaryDirectory(t);
  const occupied = join(directory, 'occupied');
  mkdirSync(join(occupied, 'inside'), { recursive: true });
  assert.throws(() => replaceFileSync(occupied, 'text'));
  assert.deepEqual(readdirSync(directory), ['occupied']);
});
