import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ENRIGIN_GPU_QUERY_MARKER, parseErsmiGpuOutput } from './ersmiGpus.ts';

test('long runs of blanks and empty lines in a report hold nobody up', () => {
  const report = `${'\n'.repeat(100_000)}  DEV ID 3\n${' '.repeat(100_000)}\n Dev Name : ECU: X100 `;
  const [card] = parseErsmiGpuOutput(`${ENRIGIN_GPU_QUERY_MARKER}\n${report}`);
  assert.equal(card?.name, 'ECU: X100');
});
