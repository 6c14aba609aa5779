/*
 * Drives a history through a small imitation of a field. Every edit tells the history the text and
 * caret before and after it, and undo or redo hands back a replacement that the field carries out
 * itself. The tests compare the resulting texts, so they fix where one step ends and the next
 * begins.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TextHistory } from './TextHistory.ts';

/** A field in which a text is typed, erased and replaced; its place is the caret's offset. */
function fieldWith(text: string) {
  const history = new TextHistory(text, text.length);
  const field = {
    text,
    caret: text.length,
    edit(next: string, caret = next.length) {
      history.begin(field.text, field.caret);
      Object.assign(field, { text: next, caret });
      history.note(next, caret);
    },
    type(letters: string) {
      for (const letter of letters) field.edit(field.text + letter);
    },
    go(direction: 'undo' | 'redo') {
      // Undo and redo also report the current text first, which lets the history notice a change
      // that it was never told of.
      history.begin(field.text, field.caret);
      const replay = history[direction]();
      if (!replay) return undefined;
      const { at, removed, inserted, place } = replay;
      // A replacement is only valid if the text it takes out really stands at that offset.
      assert.equal(field.text.slice(at, at + removed.length), removed);
      field.text = field.text.slice(0, at) + inserted + field.text.slice(at + removed.length);
      field.caret = place;
      return field.text;
    },
  };
  return field;
}

test('undo goes back by words and by whole changes, redo forward again until the next edit', () => {
  const field = fieldWith('');
  field.type('ls -la /tmp');
  field.edit('ls -la /tm');
  field.edit('ls -la /t');
  field.edit('cd -la /t', 2);
  const back = Array.from({ length: 6 }, () => field.go('undo'));
  // The two erasures go back as one step and the typed text word by word, each with its trailing
  // space. The sixth undo finds nothing left.
  assert.deepEqual(back, ['ls -la /t', 'ls -la /tmp', 'ls -la ', 'ls ', '', undefined]);
  assert.deepEqual([field.go('redo'), field.go('redo')], ['ls ', 'ls -la ']);
  field.type('x');
  assert.equal(field.go('redo'), undefined);
  assert.equal(field.go('undo'), 'ls -la ');
  assert.equal(field.caret, 7);
});

test('a change deep in a long text is found, and one that the user did not make ends the history', () => {
  // 21 characters repeated 50,000 times make 1,050,000.
  const long = 'all work and no play\n'.repeat(50_000);
  const field = fieldWith(long);
  const middle = 500_003;
  // Five characters give way to three, in the middle of a line.
  field.edit(`${long.slice(0, middle)}new${long.slice(middle + 5)}`, middle + 3);
  assert.equal(field.go('undo'), long);
  // Set without `edit`, so the redo left by the undo above no longer fits and is dropped.
  field.text = 'another file';
  assert.equal(field.go('redo'), undefined);
  assert.equal(field.go('undo'), undefined);
});
