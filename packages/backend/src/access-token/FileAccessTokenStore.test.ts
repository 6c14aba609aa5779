/*
 * Runs the token store against a real file in a temporary directory, and looks both at its answers
 * and at the text it leaves on the disk. Where two processes matter, a second store on the same
 * path stands for the other one, since stores share the file but neither the hasher nor its
 * remembered hashes.
 */
import assert from 'node:assert/strict';
import { scryptSync } from 'node:crypto';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { FileAccessTokenStore } from './FileAccessTokenStore.ts';

function createStore(t: TestContext) {
  const filePath = join(temporaryDirectory(t), 'data', 'access-tokens.json');
  return { store: new FileAccessTokenStore(filePath), filePath };
}

test('a token opens until it is deleted, and its value is stored nowhere', async (t) => {
  const { store, filePath } = createStore(t);
  assert.deepEqual(await store.list(), []);
  // Listing alone has already put a valid empty document on the disk.
  assert.deepEqual(JSON.parse(readFileSync(filePath, 'utf8')), { schemaVersion: 1, tokens: [] });

  const { token, ...summary } = await store.create('  my   phone ');
  // 24 random bytes make 32 base64url characters without padding, and the 12 bytes of an id make
  // 16.
  assert.match(token, /^kors_at_[\w-]{32}$/);
  assert.match(summary.id, /^atk_[\w-]{16}$/);
  assert.equal(summary.name, 'my phone');
  assert.deepEqual(await store.list(), [summary]);
  // The mask drops the bits for the file type and leaves the permissions.
  assert.equal(statSync(filePath).mode & 0o777, 0o600);

  const text = readFileSync(filePath, 'utf8');
  assert.ok(!text.includes(token.slice('kors_at_'.length)));
  const [{ tokenSalt, tokenHash }] = JSON.parse(text).tokens;
  // The hash covers the whole token, prefix included. It is worked out here without the store, so
  // a change of cost or key length, which would shut out every stored token, fails this test.
  const expected = scryptSync(token, Buffer.from(tokenSalt, 'base64'), 32, { N: 16384, r: 8, p: 1 });
  assert.equal(tokenHash, expected.toString('base64'));

  assert.deepEqual(await store.identify(` ${token}\n`), { id: summary.id, name: 'my phone' });
  // Only the last character differs, and the choice between A and B makes sure that it does.
  const wrong = token.slice(0, -1) + (token.endsWith('A') ? 'B' : 'A');
  for (const presented of [wrong, '', ' ']) assert.equal(await store.verify(presented), false);

  assert.equal(await store.delete(summary.id), true);
  assert.equal(await store.verify(token), false);
  assert.equal(await store.delete(summary.id), false);
});

test('names are bounded and unique, also among creations at the same time', async (t) => {
  const { store } = createStore(t);
  // All three pass the first checks before any hash is done. "Ops" finds the hasher idle and is
  // written first, so "ops" meets it in the list that it reads after its own hash.
  const results = await Promise.allSettled(['Ops', 'ops', 'x'.repeat(64)].map((name) => store.create(name)));
  assert.deepEqual(
    results.map((result) => (result.status === 'rejected' ? result.reason.message : 'created')),
    ['created', 'Token name already exists: ops', 'created'],
  );
  assert.equal((await store.list()).length, 2);
  await assert.rejects(store.create(' '), { message: 'Token name is required.' });
  await assert.rejects(store.create('x'.repeat(65)), { message: 'Token name must be <= 64 characters.' });
});

test('tokens that two processes create at the same time both count', async (t) => {
  const { store, filePath } = createStore(t);
  // Each store reads the file again after its hash, so the later one adds to the record of the
  // earlier instead of replacing it.
  const created = await Promise.all([
    store.create('mine'),
    new FileAccessTokenStore(filePath).create('yours'),
  ]);
  for (const { token, name } of created) assert.equal((await store.identify(token))?.name, name);
});

test('broken records are passed over, a broken file is refused and left alone', async (t) => {
  const { store, filePath } = createStore(t);
  const { id } = await store.create('new');
  const document = JSON.parse(readFileSync(filePath, 'utf8'));
  const old = { ...document.tokens[0], id: 'atk_old', name: 'old', createdAt: 1 };
  // JSON drops the undefined hash, so the second entry lacks a field and the third is no object.
  // The two whole records remain, and the one created at 1 comes last although it stands first in
  // the file.
  writeFileSync(
    filePath,
    JSON.stringify({ tokens: [old, { ...old, tokenHash: undefined }, null, document.tokens[0]] }),
  );
  assert.deepEqual(
    (await store.list()).map((token) => token.id),
    [id, 'atk_old'],
  );

  writeFileSync(filePath, '{broken');
  const refused = { message: 'Access token storage file is invalid JSON.' };
  await assert.rejects(store.list(), refused);
  await assert.rejects(store.create('other'), refused);
  await assert.rejects(store.verify('kors_at_x'), refused);
  // The refused creation has not put a new document over the broken text.
  assert.equal(readFileSync(filePath, 'utf8'), '{broken');
});

test('a file that a power failure has emptied lets nobody in, and takes new tokens', async (t) => {
  const { store, filePath } = createStore(t);
  const { token } = await store.create('old');
  writeFileSync(filePath, '');
  // Unlike broken JSON, an emptied file counts as a list without tokens: the answer is false, not
  // an error.
  assert.equal(await store.verify(token), false);
  const { token: next } = await store.create('new');
  assert.equal(await store.verify(next), true);
});

test('a flood of wrong tokens does not keep a right one waiting', async (t) => {
  const { store, filePath } = createStore(t);
  const { token } = await store.create('phone');
  // Another process has not seen the token yet.
  const restarted = new FileAccessTokenStore(filePath);
  let refused = 0;
  const flood = Array.from({ length: 20 }, async (_, index) => {
    assert.equal(await restarted.verify(`wrong ${index}`), false);
    refused++;
  });
  // One refusal shows that the flood is under way, with the rest queued at the hasher. The right
  // token joins last and is served first, after at most the hash that is already running, so far
  // fewer than ten refusals come before it.
  await Promise.race(flood);
  assert.equal(await restarted.verify(token), true);
  assert.ok(refused < 10, `${refused} wrong tokens went first`);
  await Promise.all(flood);
});
