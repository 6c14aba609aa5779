import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Terminal } from '@xterm/xterm';
import { PasteGate } from './PasteGate.ts';

test('what comes while lines wait for an answer neither takes their place nor joins them', () => {
  const pasted: string[] = [];
  const term = {
    modes: { bracketedPasteMode: false } as Terminal['modes'],
    paste: (text: string) => pasted.push(text),
  };
  const gate = new PasteGate('tab', term);
  gate.paste('touch a\ntouch b\n');
  gate.paste('rm c\nrm d\n', true);
  gate.paste('ls', true);
  assert.deepEqual([gate.question?.text, pasted], ['touch a\ntouch b\n', []]);
  gate.answer(true);
  assert.deepEqual([gate.question?.text, pasted], ['rm c\nrm d\n', ['touch a\ntouch b\n']]);
  gate.answer(false);
  assert.deepEqual([gate.question, pasted], [undefined, ['touch a\ntouch b\n', 'ls']]);
});
