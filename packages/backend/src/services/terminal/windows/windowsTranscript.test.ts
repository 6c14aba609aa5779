import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findVisibleWindowsPrompt } from './windowsPromptText.ts';
import { buildSyntheticTaskCompletionDisplay, buildSyntheticTaskPrelude } from './windowsTranscript.ts';

test('the transcript reads like a command that was typed', () => {
  const prompt = { visiblePrompt: findVisibleWindowsPrompt('old\r\n\x1b[32mPS C:\\srv> ') };
  assert.equal(buildSyntheticTaskPrelude(prompt, 'dir'), '\x1b[2K\rPS C:\\srv> dir\r\n');
  assert.equal(buildSyntheticTaskPrelude({}, 'dir'), 'PS> dir\r\n');
  assert.equal(
    buildSyntheticTaskCompletionDisplay({ cwd: 'C:/srv' }, 'a\n\nb\n\n'),
    'a\r\n\r\nb\r\nPS C:\\srv> ',
  );
  assert.equal(buildSyntheticTaskCompletionDisplay({ cwd: 'C:/srv' }, ''), 'PS C:\\srv> ');
});
