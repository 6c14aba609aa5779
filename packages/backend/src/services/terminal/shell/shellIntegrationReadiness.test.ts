import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CLEAR_SCREEN } from '../statusLines.ts';
import { KORVASH_READY_MARKER, OSC_PREFIX } from './shellIntegrationMarkers.ts';
import { ReadinessHold } from './shellIntegrationReadiness.ts';

test('output before the ready line is dropped, unless that line never comes', () => {
  let shown = '';
  let answers = '';
  const hold = () =>
    new ReadinessHold(
      (text) => {
        shown += text;
      },
      (answer) => {
        answers += answer;
      },
    );
  const ready = hold();
  const report = `${OSC_PREFIX}precmd;ec=0\x07`;
  // Windows 10 passes the report of the prompt on before the text that has been printed ahead of it.
  const chunks = [
    'noise\x1b[',
    `c${report}__KORVASH_`,
    'READY__\r\nPS C:\\> ',
    `a${KORVASH_READY_MARKER}b\x1b[6n`,
  ];
  for (const chunk of chunks) ready.push(chunk);
  assert.equal(shown, `${CLEAR_SCREEN}${report}\r\nPS C:\\> ab\x1b[6n`);
  assert.equal(answers, '\x1b[?1;2c');

  shown = '';
  const failed = hold();
  failed.push('powershell is not recognized');
  failed.release();
  assert.equal(shown, 'powershell is not recognized');
});
