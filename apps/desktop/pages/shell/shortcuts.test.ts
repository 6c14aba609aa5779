/*
 * Follows a shortcut through its whole life: the stored text is made canonical, a press is
 * compared with it, and a recorded press is shown and matched again. The platform is set through a
 * global, because it decides which held key counts as `Mod`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  captureCommandDraftShortcut,
  formatCommandDraftShortcut,
  matchesCommandDraftShortcut,
  resolveCommandDraftShortcut,
} from './shortcuts.ts';

/**
 * The setting stays until the next call, so each check that depends on the system needs this
 * before it.
 */
function runOn(platform: string): void {
  Object.assign(globalThis, { korvash: { system: { platform } } });
}

/**
 * There is no `code`, so the key's place never plays a part here.
 */
function press(key: string, held = '') {
  const has = (name: string) => held.includes(name);
  return { key, ctrlKey: has('ctrl'), metaKey: has('meta'), altKey: has('alt'), shiftKey: has('shift') };
}

test('a stored shortcut is made canonical; a blank one is disabled and a broken one is the default', () => {
  // `CTRL` fails because only the first letter is raised, which does not make it `Ctrl`.
  // `Alt+Alt+K` has two names but a set of one. `Mod` alone is read as the key.
  const cases = {
    'alt + mod+o': 'Mod+Alt+O',
    f5: 'F5',
    'Shift+ArrowUp': 'Shift+Up',
    'Mod+é': 'Mod+é',
    Mod: 'Mod',
    '  ': '',
    'Hyper+K': 'Mod+O',
    'CTRL+K': 'Mod+O',
    'Alt+Alt+K': 'Mod+O',
    '++': 'Mod+O',
  };
  for (const [stored, canonical] of Object.entries(cases))
    assert.equal(resolveCommandDraftShortcut(stored), canonical, stored);
});

test('a press matches with exactly the stored modifiers, as its system names them', () => {
  // `Ctrl+O` cannot match on win32, where a held Ctrl is named `Mod`. In the last row the press
  // gives null and the disabled shortcut the empty text, which are not equal.
  const cases: [platform: string, stored: string, key: string, held: string, matches: boolean][] = [
    ['linux', 'Mod+O', 'o', 'ctrl', true],
    ['linux', 'Mod+O', 'O', 'ctrl shift', false],
    ['win32', 'Mod+Shift+O', 'O', 'ctrl shift', true],
    ['win32', 'Ctrl+O', 'o', 'ctrl', false],
    ['darwin', 'Mod+O', 'o', 'meta', true],
    ['darwin', 'Mod+O', 'o', 'ctrl', false],
    ['darwin', 'Ctrl+O', 'o', 'ctrl', true],
    ['linux', '', '', '', false],
  ];
  for (const [platform, stored, key, held, matches] of cases) {
    runOn(platform);
    assert.equal(
      matchesCommandDraftShortcut(press(key, held), stored),
      matches,
      `${platform} ${stored} ${held}`,
    );
  }
});

test('recording waits for a real key, and what it records is displayed and matched', () => {
  runOn('linux');
  assert.equal(captureCommandDraftShortcut(press('Shift', 'shift')), null);
  // Escape is looked at before any modifier, so it disables even with Ctrl held.
  assert.equal(captureCommandDraftShortcut(press('Escape', 'ctrl')), '');
  // A terminal could no longer be worked without them, whatever is stored.
  for (const key of ['Enter', 'Tab', ' ', 'a', 'Delete']) {
    assert.equal(captureCommandDraftShortcut(press(key)), null, key);
    assert.equal(captureCommandDraftShortcut(press(key, 'shift')), null, key);
    assert.equal(matchesCommandDraftShortcut(press(key), key), false, key);
  }
  assert.equal(captureCommandDraftShortcut(press('F5')), 'F5');
  for (const [key, shown] of [
    [' ', 'Ctrl+Space'],
    ['+', 'Ctrl+Plus'],
    ['PageUp', 'Ctrl+PageUp'],
  ]) {
    // For `+` this is `Mod+Plus`: the sign itself would be lost when the text is split.
    const stored = captureCommandDraftShortcut(press(key, 'ctrl'));
    assert.equal(formatCommandDraftShortcut(stored, 'Disabled'), shown);
    assert.ok(matchesCommandDraftShortcut(press(key, 'ctrl'), stored));
  }
  runOn('darwin');
  // Only the leading `Mod` is reworded; `Ctrl` is a modifier of its own here.
  assert.equal(formatCommandDraftShortcut('Mod+Ctrl+O', 'Disabled'), 'Cmd+Ctrl+O');
  assert.equal(formatCommandDraftShortcut('', 'Disabled'), 'Disabled');
});
