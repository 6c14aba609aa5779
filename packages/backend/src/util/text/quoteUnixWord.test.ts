/*
 * Has real shells print the quoted word, since only they can tell whether it reads as one literal.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { quoteUnixWord } from './quoteUnixWord.ts';

test('a word stays what it is in every shell, also a file name made to end the quotes', {
  skip: lacks('zsh') || lacks('fish'),
}, () => {
  // The final backslash would stand right before the closing quote, which fish would then take as
  // escaped.
  const text = `${String.raw`a\' ; echo out ; echo \' $HOME \\ "b"!`}\n\\`;
  for (const shell of ['sh', 'bash', 'zsh', 'fish']) {
    const printed = execFileSync(shell, ['-c', `printf %s ${quoteUnixWord(text)}`], { encoding: 'utf8' });
    assert.equal(printed, text, shell);
  }
});
