import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { spawn } from '@lydell/node-pty';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

const MAIN = join(import.meta.dirname, '../../../../../apps/korbackend/src/main.ts');

test('a server outlives the terminal that it was started from with nohup', async (t) => {
  const server = await startServer(t);
  process.kill(server.pid, 'SIGHUP');
  assert.equal((await fetch(`${server.url}/api/v1/health`)).status, 200);
});

test('a server in a terminal ends with it, in order', async (t) => {
  const env = {
    PATH: process.env.PATH,
    KORBACKEND_DATA_DIR: temporaryDirectory(t),
    KORBACKEND_WS_PORT: String(await findFreePort()),
  };
  const server = spawn(process.execPath, [MAIN], { env });
  const exited = new Promise<{ exitCode: number }>((resolve) => server.onExit(resolve));
  t.after(() => server.kill('SIGKILL'));
  let output = '';
  await new Promise<void>((resolve) => {
    server.onData((text) => {
      output += text;
      if (output.includes('Access token file')) resolve();
    });
  });
  server.kill('SIGHUP');
  assert.partialDeepStrictEqual(await exited, { exitCode: 0, signal: 0 });
});
