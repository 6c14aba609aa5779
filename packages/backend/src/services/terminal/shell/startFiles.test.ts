import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import { until } from '@tovrel/testing/openShellTab.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

test('what the shells of a killed server leave behind goes at the next start, and nothing that is in use', async (t) => {
  const shared = temporaryDirectory(t);
  const folders = () => readdirSync(shared).filter((name) => name.startsWith('korvash-'));
  const start = async () => {
    const others = folders();
    const server = await startServer(t, { env: { TMPDIR: shared } });
    await until(() => folders().some((name) => !others.includes(name)));
    return { server, folder: folders().find((name) => !others.includes(name)) };
  };
  const running = await start();
  const killed = await start();
  await killed.server.stop('SIGKILL');
  assert.equal(folders().length, 2);
  const next = await start();
  await until(() => !folders().includes(killed.folder!));
  assert.deepEqual(folders().sort(), [running.folder, next.folder].sort());
  await Promise.all([running.server.stop(), next.server.stop()]);
  assert.deepEqual(folders(), []);
});
