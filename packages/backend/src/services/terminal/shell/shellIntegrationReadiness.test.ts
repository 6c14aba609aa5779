import assert from 'node:assert/strict';
import { test } from 'node:test';
import { KORVASH_READY_MARKER } from './shellIntegrationMarkers.ts';
import { ReadinessHold } from './shellIntegrationReadiness.ts';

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
