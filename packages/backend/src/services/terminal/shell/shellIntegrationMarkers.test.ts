import assert from 'node:assert/strict';
import { test } from 'node:test';
import { consumeOscMarkers, KORVASH_READY_MARKER } from './shellIntegrationMarkers.ts';
import { ReadinessHold } from './shellIntegrationReadiness.ts';

const base64 = (text: string) => Buffer.from(text).toString('base64');
const marker = (cwd: string) => `\x1b]1337;korvash_precmd;ec=0;cwd_b64=${base64(cwd)}\x07`;

test('finds each marker once, wherever its chunks are split', () => {
  const text = `out\x1b[1mput${marker('/first ä')}more\x1b${marker('/second')}tail`;
  for (let split = 0; split <= text.length; split++) {
    const found: (string | undefined)[] = [];
    let pending = '';
    for (const chunk of [text.slice(0, split), text.slice(split, split + 3), text.slice(split + 3)]) {
      pending = consumeOscMarkers(pending, chunk, ({ cwd }) => found.push(cwd));
    }
    assert.deepEqual([found, pending], [['/first ä', '/second'], ''], `split at ${split}`);
  }
});

test('a marker without an end holds a bounded text, and none after it is lost', () => {
  const found: (string | undefined)[] = [];
  let pending = '';
  for (let i = 0; i < 20; i++) {
    pending = consumeOscMarkers(pending, `${marker('').slice(0, -1)}${'x'.repeat(1000)}`, () => {});
    assert.ok(pending.length <= 8192);
  }
  consumeOscMarkers(pending, `\x07${marker('/after')}`, ({ cwd }) => found.push(cwd));
  assert.equal(found.at(-1), '/after');
});

test('output before the ready line is dropped, unless that line never comes', () => {
  let shown = '';
  const hold = () =>
    new ReadinessHold((text) => {
      shown += text;
    });
  const ready = hold();
  for (const chunk of ['noise', '__KORVASH_', 'READY__\r\n\r\nPS C:\\> ', `a${KORVASH_READY_MARKER}b`])
    ready.push(chunk);
  assert.equal(shown, 'PS C:\\> ab');

  shown = '';
  const failed = hold();
  failed.push('powershell is not recognized');
  failed.release();
  assert.equal(shown, 'powershell is not recognized');
});
