import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findVisibleWindowsPrompt, isWindowsPromptRendered } from './windowsPromptText.ts';
import { normalizeWindowsTaskOutput, selectWindowsTaskOutput } from './windowsTaskOutput.ts';
import { normalizeSyntheticWindowsTaskOutput } from './windowsTaskOutputSynthetic.ts';
import { buildSyntheticTaskCompletionDisplay, buildSyntheticTaskPrelude } from './windowsTranscript.ts';

const ran = (command: string) => ({ command, wireCommand: command });

test('the output of a typed command loses echo, markers and the prompt after it', () => {
  const clean = (output: string, visiblePrompt?: string, cwd?: string) =>
    normalizeWindowsTaskOutput(output, ran('ipconfig /all'), { visiblePrompt, cwd });

  const screen =
    'PS C:\\> ipconfig  /all\r\n\x1b[1mHost\x1b[0m  \r\n \r\n \r\nDone\r\n__KORVASH_READY__\r\nPS C:\\> ';
  assert.equal(clean(screen), 'Host\n\nDone');
  // One line that looks like a prompt is output, unless it is the prompt that the tab shows.
  assert.equal(clean('\r\nPS D:\\>', 'PS C:\\>'), 'PS D:\\>');
  assert.equal(clean('\r\nPS C:\\>', 'PS C:\\>'), '');
  assert.equal(clean('\r\nPS C:\\srv>', undefined, 'C:/srv'), '');
  assert.equal(clean('PS C:\\>', 'PS C:\\>'), 'PS C:\\>');
});

test('the better record of a repainted output wins', () => {
  const cases = [
    ['PS C:\\>', 'streamed', 'streamed'],
    ['short', 'a longer text', 'a longer text'],
    ['a longer text', 'short', 'a longer text'],
    [undefined, '', ''],
    // The echo makes the streamed text long, not its content.
    ['ok', 'git status ok git status --short', 'ok'],
    ['ok', 'git status git status and more', 'ok'],
  ] as const;
  for (const [rendered, streamed, expected] of cases) {
    assert.equal(selectWindowsTaskOutput(rendered, streamed, ran('git status --short')), expected);
  }
});

test('output that the shell captured keeps its lines', () => {
  const captured = normalizeSyntheticWindowsTaskOutput('\r\n  a \r\n\r\nls\r\n\r\n', ran('ls'), {
    source: 'captured',
  });
  assert.equal(captured, '  a\n\nls');
});

test('what the terminal received in place of a capture loses prompts, echo and progress', () => {
  const raw =
    '\x1b[3;1HPS C:\\> Get-Item x\x1b[4;1H\x1b[5;9HLoading modules\r\nPS>\r\nPS C:\\> Get-Item xresult\r\n\r\n\r\nsecond line\r\nPS C:\\> ';
  assert.equal(
    normalizeSyntheticWindowsTaskOutput(raw, ran('Get-Item x'), { source: 'raw' }),
    'result\n\nsecond line',
  );
});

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

test('finds the prompt of a directory on the screen, also when it is wrapped', () => {
  assert.equal(isWindowsPromptRendered(['output', 'PS C:\\a long', ' path> '], 'C:/a long path'), true);
  assert.equal(isWindowsPromptRendered(['PS C:\\other>'], 'C:/srv'), false);
  assert.equal(isWindowsPromptRendered(['C:\\any> ', ''], undefined), true);
});

test('long runs of blanks and empty lines within an output hold nobody up', () => {
  const blanks = ' '.repeat(500_000);
  const output = `a${'\n'.repeat(500_000)}b${blanks}c`;
  assert.equal(normalizeSyntheticWindowsTaskOutput(output, ran('ls'), { source: 'captured' }), output);
  assert.equal(normalizeWindowsTaskOutput(output, ran('ls'), {}), `a\n\nb${blanks}c`);
  assert.ok(buildSyntheticTaskCompletionDisplay({}, output).endsWith(`b${blanks}c\r\nPS> `));
});
