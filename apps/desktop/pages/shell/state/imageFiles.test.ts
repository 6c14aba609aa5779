/*
 * Checks in what order a paste looks for its content, using a hand-made clipboard with just the
 * members that are read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveRichInputClipboardPaste } from './imageFiles.ts';

const byName = new File([], 'SHOT.PNG');
const byType = new File([], 'photo', { type: 'image/jpg' });
const drawing = new File([], 'plan.svg', { type: 'image/svg+xml' });

function paste(items: (File | null)[], files: File[]) {
  // Each entry claims to be a file; null plays one that yields no file.
  const clipboard = {
    items: items.map((file) => ({ kind: 'file', getAsFile: () => file })),
    files,
    getData: () => 'text',
  };
  return resolveRichInputClipboardPaste(clipboard as unknown as DataTransfer);
}

test('a paste is the pictures of its items, else those of its files, else its text', () => {
  // SHOT.PNG has an empty type, so its lower-cased ending alone lets it through.
  assert.deepEqual(paste([byName, null, drawing], [byType, byName]), { kind: 'imageFiles', files: [byName] });
  assert.deepEqual(paste([drawing], [drawing, byType]), { kind: 'imageFiles', files: [byType] });
  assert.deepEqual(paste([drawing], [drawing]), { kind: 'text', text: 'text' });
  assert.deepEqual(resolveRichInputClipboardPaste(null), { kind: 'text', text: '' });
});
