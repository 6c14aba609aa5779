/*
 * Runs the image store against real files in a temporary directory, and reads the folder and its
 * index directly to check what was written. Several tests open a second service on the same data,
 * or change files behind the first one, because a service keeps its index in memory after reading
 * it.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { type ImageAttachmentRecord, ImageAttachmentService } from './ImageAttachmentService.ts';

/**
 * Eight leading bytes followed by plain text make no complete picture, so these tests pass only
 * while the service stores the bytes without decoding the image.
 */
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a small picture')]);

function createStore(t: TestContext) {
  const dataDirectory = temporaryDirectory(t);
  const folder = join(dataDirectory, 'image_attachments');
  const indexPath = join(folder, 'index.json');
  // Reads the file anew at every call, so a test sees what is on disk and not what the service
  // remembers.
  const readRecords = (): Record<string, ImageAttachmentRecord> =>
    JSON.parse(readFileSync(indexPath, 'utf8')).records;
  return { dataDirectory, folder, indexPath, readRecords, store: new ImageAttachmentService(dataDirectory) };
}

test('equal images are stored once, under the name and type of their first save', async (t) => {
  const { dataDirectory, folder, readRecords, store } = createStore(t);
  const dataBase64 = PNG.toString('base64');
  // The second payload differs in its header, in a line break inside the Base64 and in its name,
  // yet decodes to the same bytes. Both saves are started together, so the second has to wait for
  // the first to find its record.
  const saves = await Promise.all([
    store.saveImageAttachment({ dataBase64, fileName: '/tmp/Up time: <1>.JPG', mimeType: ' IMAGE/JPEG ' }),
    store.saveImageAttachment({
      dataBase64: `DATA:image/png;base64,${dataBase64.slice(0, 9)}\n${dataBase64.slice(9)}`,
      fileName: 'other.png',
      previewDataUrl: 'data:small',
    }),
  ]);
  const { attachmentId } = saves[0];
  const expected = {
    attachmentId,
    fileName: 'Up_time_1_.JPG',
    mimeType: 'image/jpeg',
    sizeBytes: PNG.length,
    sha256: saves[0].sha256,
    status: 'ready',
  };
  // The preview comes back from the payload of that one save; it is not part of the stored record.
  assert.deepEqual(saves, [expected, { ...expected, previewDataUrl: 'data:small' }]);
  assert.match(attachmentId, /^img_[0-9a-f]{24}$/);
  assert.deepEqual(readdirSync(folder).sort(), [`${attachmentId}.jpg`, 'index.json']);
  assert.deepEqual(Object.keys(readRecords()), [attachmentId]);

  const reopened = new ImageAttachmentService(dataDirectory);
  // The id is trimmed before the lookup, and a name in the reference wins over the stored one.
  const loaded = await reopened.loadImageBytes({ attachmentId: ` ${attachmentId} `, fileName: 'mine.png' });
  assert.deepEqual(loaded?.attachment, { ...expected, fileName: 'mine.png' });
  assert.ok(PNG.equals(loaded.bytes));
});

test('overlapping saves and loads all reach the index', async (t) => {
  const { readRecords, store } = createStore(t);
  const saves = Array.from({ length: 20 }, (_, index) =>
    store.saveImageAttachment({ dataBase64: Buffer.from(`picture ${index}`).toString('base64') }),
  );
  const ids = (await Promise.all(saves)).map(({ attachmentId }) => attachmentId);
  // Object keys such as these keep their order of insertion, so this checks the order of the saves
  // as well as their number.
  assert.deepEqual(Object.keys(readRecords()), ids);
});

test('an image whose file is gone is missing until it is saved again', async (t) => {
  const { store, readRecords } = createStore(t);
  const payload = { dataBase64: PNG.toString('base64') };
  const { attachmentId } = await store.saveImageAttachment(payload);
  const { filePath } = readRecords()[attachmentId]!;
  // Removes the picture but leaves its index entry, so the service still knows the id.
  rmSync(filePath);
  const missing = await store.loadImageBytes({ attachmentId });
  assert.equal(missing?.attachment.status, 'missing');
  assert.equal(missing.bytes.length, 0);
  await store.saveImageAttachment(payload);
  // A known record alone must not stop the write: the second save has to notice that the file is
  // absent and restore it under the same path.
  assert.ok(PNG.equals(readFileSync(filePath)));
});

test('images are found again in a data directory that was moved', async (t) => {
  const { dataDirectory, store } = createStore(t);
  const image = await store.saveImageAttachment({ dataBase64: PNG.toString('base64') });
  const moved = join(temporaryDirectory(t), 'moved');
  // The index moves along unchanged and still holds paths below the old directory.
  renameSync(dataDirectory, moved);
  const loaded = await new ImageAttachmentService(moved).loadImageBytes(image);
  assert.equal(loaded?.attachment.status, 'ready');
  assert.ok(PNG.equals(loaded.bytes));
});

test('only what is known to be an image is loaded', async (t) => {
  const { store } = createStore(t);
  // The bytes are the same as in the other tests, so it is the name that keeps this one from being
  // loaded as an image.
  const document = await store.saveImageAttachment({
    dataBase64: PNG.toString('base64'),
    fileName: 'scan.pdf',
  });
  assert.equal(await store.loadImageBytes(document), null);
  assert.equal(await store.loadImageBytes({ attachmentId: ' ' }), null);
  // An unknown id still gives a reference, marked as missing, while a blank id gives null.
  assert.deepEqual(await store.resolveImageAttachment({ attachmentId: 'img_unknown', fileName: 'a.png' }), {
    attachmentId: 'img_unknown',
    fileName: 'a.png',
    status: 'missing',
  });
  await assert.rejects(store.saveImageAttachment({ dataBase64: 'data:image/png;base64,' }), {
    message: 'Image base64 payload is empty.',
  });
});

test('an index that cannot be understood is kept aside, one that cannot be read fails the call', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { folder, indexPath, store } = createStore(t);
  // A directory in place of the index makes the read fail with something other than "not found",
  // which must reach the caller and not pass for an empty store.
  mkdirSync(indexPath, { recursive: true });
  await assert.rejects(store.resolveImageAttachment({ attachmentId: 'img_1' }), { code: 'EISDIR' });

  // The same store is used on, which also shows that a failed read is not remembered.
  rmSync(indexPath, { recursive: true });
  writeFileSync(indexPath, '{"records": {"img_1"');
  assert.equal((await store.resolveImageAttachment({ attachmentId: 'img_1' }))?.status, 'missing');
  const aside = readdirSync(folder).find((name) => name.startsWith('index.json.corrupt-'));
  assert.equal(readFileSync(join(folder, aside!), 'utf8'), '{"records": {"img_1"');
});
