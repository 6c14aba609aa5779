import assert from 'node:assert/strict';
import { test } from 'node:test';
import { plainText } from '../commands/commandOutput.ts';
import { stripKorvashOscMarkers, stripTerminalControlSequences } from './outputText.ts';

test('whole sequences go, unfinished ones stay, and a flood of those holds nobody up', () => {
  const plain: [text: string, stripped: string][] = [
    ['a\x1b]0;title\x07b\x1b]8;;http://x\x1b\\c\x1b[1;31md\x07', 'abcd'],
    ['a\x1b]0;one\x1b]0;two\x07b\x1b]0;three', 'ab\x1b]0;three'],
  ];
  for (const [text, stripped] of plain) assert.equal(stripTerminalControlSequences(text), stripped);
  const marker = '\x1b]1337;korvash_precmd;ec=0';
  assert.equal(stripKorvashOscMarkers(`a${marker}\x07b${marker}`), `ab${marker}`);

  const partialLine = '\x1b[7m%\x1b[27m';
  assert.equal(plainText(`a${partialLine}   \r \rb${partialLine}\rc`), 'ab%c');

  const flood = '\x1b]'.repeat(500_000);
  assert.equal(stripTerminalControlSequences(flood), flood);
  assert.equal(stripKorvashOscMarkers(marker.repeat(100_000)), marker.repeat(100_000));
  assert.equal(plainText(partialLine.repeat(100_000)), '%'.repeat(100_000));
});
