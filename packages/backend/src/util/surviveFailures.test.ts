/*
 * Runs the code in a child process, since its handlers would also catch the test runner's own
 * failures. Each test has the child throw on request and reads back how many lines it has logged;
 * they differ in where the log goes: closed pipes or a stopped terminal.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, constants, openSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { spawn as spawnTerminal } from '@lydell/node-pty';

/**
 * The answer is queued before the throw, as nothing after it runs, and leaves once the failure is
 * logged. Four messages of 300,000 characters pass the 1,000,000 that may wait, so the fifth also
 * meets a full queue.
 */
const HOST = `
  import { surviveFailures } from ${JSON.stringify(import.meta.resolve('./surviveFailures.ts'))};
  let lines = 0;
  surviveFailures({ error: (...line) => console.error(++lines, ...line) });
  process.on('message', () => {
    setImmediate(() => process.send({ lines }));
    throw new Error('nobody took care of this'.padEnd(300_000));
  });
  process.send('ready');`;

async function startHost(t: TestContext, log: 'pipe' | number) {
  const host = spawn(process.execPath, ['--input-type=module', '--eval', HOST], {
    stdio: ['ignore', log, log, 'ipc'],
  });
  t.after(() => host.kill('SIGKILL'));
  await once(host, 'message');
  const fail = async (lines: number) => {
    host.send('fail');
    // A higher count would mean that logging had itself failed and been logged.
    assert.deepEqual((await once(host, 'message'))[0], { lines });
  };
  return { host, fail };
}

test('a host lives on after a failure, also when nobody reads its log any more', async (t) => {
  const { host, fail } = await startHost(t, 'pipe');
  for (const stream of [host.stdout!, host.stderr!]) {
    stream.destroy();
    await once(stream, 'close');
  }
  // The first broken write is silent in any case; a later one must not be a failure that is logged, and so on for ever.
  for (const lines of [1, 2, 3, 4, 5]) await fail(lines);
});

test('a host works on while its terminal is stopped', async (t) => {
  const terminal = spawnTerminal('cat', [], {});
  t.after(() => terminal.resume());
  t.after(() => terminal.kill('SIGKILL'));
  terminal.pause();
  // Without O_NOCTTY the terminal could become this process's controlling one.
  const log = openSync(Reflect.get(terminal, 'ptsName'), constants.O_WRONLY | constants.O_NOCTTY);
  t.after(() => closeSync(log));
  const { fail } = await startHost(t, log);
  for (const lines of [1, 2, 3, 4, 5]) await fail(lines);
});
