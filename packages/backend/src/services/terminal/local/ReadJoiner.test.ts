import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ReadJoiner } from './ReadJoiner.ts';

test('long reads are joined within a bound and never left waiting; a short one passes at once, behind them', async () => {
  const delivered: string[] = [];
  const joiner = new ReadJoiner((text) => delivered.push(text));
  const long = 'x'.repeat(4096);

  joiner.push(long);
  joiner.push('$ ');
  assert.deepEqual(delivered.splice(0), [`${long}$ `]);

  for (let read = 0; read < 20; read++) {
    joiner.push(long);
    await nextTurn();
  }
  await nextTurn();
  await nextTurn();
  assert.deepEqual(delivered, [long.repeat(16), long.repeat(4)]);
});
