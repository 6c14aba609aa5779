import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';

const HOST = `
  import { surviveFailures } from ${JSON.stringify(import.meta.resolve('./surviveFailures.ts'))};
  let lines = 0;
  surviveFailures({ error: (...line) => console.error(++lines, ...line) });
  process.on('message', () => {
    setImmediate(() => process.send({ lines }));
    throw new Error('nobody took care of this');
  });
  process.send('ready');`;

test('a host lives on after a failure, also when nobody reads its log any more', async (t) => {
  const host = spawn(process.execPath, ['--input-type=module', '--eval', HOST], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  t.after(() => host.kill('SIGKILL'));
  await once(host, 'message');
  for (const stream of [host.stdout!, host.stderr!]) {
    stream.destroy();
    await once(stream, 'close');
  }
  // The first broken write is silent in any case; a later one must not be a failure that is logged, and so on for ever.
  for (const lines of [1, 2, 3, 4, 5]) {
    host.send('fail');
    assert.deepEqual((await once(host, 'message'))[0], { lines });
  }
});
