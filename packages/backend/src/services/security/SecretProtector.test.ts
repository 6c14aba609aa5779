import assert from 'node:assert/strict';
import { readdirSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SecretProtector } from './SecretProtector.ts';

test('a protected text is readable only with the key of its data directory', (t) => {
  const directory = temporaryDirectory(t);
  const [first, second] = [new SecretProtector(directory), new SecretProtector(directory)];
  const stored = first.protect('pässword');
  assert.doesNotMatch(stored, /ssword/);
  assert.notEqual(first.protect('pässword'), stored, 'equal secrets do not show as equal');
  assert.equal(second.reveal(stored), 'pässword');
  assert.equal(second.protect(stored), stored);
  assert.equal(new SecretProtector(temporaryDirectory(t)).reveal(stored), undefined);
  assert.equal(first.reveal('typed by hand'), 'typed by hand');

  assert.deepEqual(readdirSync(directory), ['credentials.key']);
  assert.equal(statSync(join(directory, 'credentials.key')).mode & 0o777, 0o600);
});

test('a damaged key is reported and never replaced', (t) => {
  t.mock.method(console, 'warn', () => {});
  const directory = temporaryDirectory(t);
  const stored = new SecretProtector(directory).protect('secret');
  const key = join(directory, 'credentials.key');
  truncateSync(key, 5);
  const damaged = readFileSync(key);

  const protector = new SecretProtector(directory);
  assert.equal(protector.reveal(stored), undefined);
  assert.throws(() => protector.protect('other'), /credentials\.key does not hold a key\./);
  assert.deepEqual(readFileSync(key), damaged);
});
