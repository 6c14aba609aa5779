import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openSshTab } from '@tovrel/testing/network/sshTab.ts';
import { lacksRouter, startRouter } from '@tovrel/testing/network/startRouter.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import type { FileCopyOptions, FileCopyProgress } from '../../terminal/TerminalBackend.ts';
import { SSHBackend } from '../SSHBackend.ts';
import { getFastTransferTimeoutMs } from './FileTransfers.ts';

const server = await startSshServer();
after(() => server.close());
const backend = new SSHBackend();

const MIB = 1024 * 1024;

/** Both ways to copy, with the two files on this one machine. */
async function open(t: TestContext, sshServer = server, port = sshServer.port, prompt = /korvash_precmd/) {
  const tab = await openSshTab(t, backend, sshServer, { port });
  await tab.until(prompt);
  const directory = temporaryDirectory(t);
  const path = (name: string) => join(directory, name);
  const copy = (way: string, source: string, target: string, options?: FileCopyOptions) =>
    way === 'down'
      ? backend.downloadFileToLocalPath(tab.id, path(source), path(target), options)
      : backend.uploadFileFromLocalPath(tab.id, path(source), path(target), options);
  return { tab, path, copy };
}

for (const way of ['down', 'up']) {
  test(`100 MiB go ${way} unchanged`, async (t) => {
    const { path, copy } = await open(t);
    const content = randomBytes(100 * MIB + 1);
    writeFileSync(path('source'), content);
    const steps: FileCopyProgress[] = [];
    const result = await copy(way, 'source', 'target', { onProgress: (progress) => steps.push(progress) });
    assert.deepEqual(result, { totalBytes: content.length });
    assert.ok(readFileSync(path('target')).equals(content));
    assert.deepEqual(steps.at(-1), {
      bytesTransferred: content.length,
      totalBytes: content.length,
      eof: true,
    });
    assert.ok(
      steps.every(
        (step, index) => index === 0 || step.bytesTransferred >= steps[index - 1]!.bytesTransferred,
      ),
    );
  });

  test(`a copy ${way} has the access rights of its source, and replaces a file with that one's own`, async (t) => {
    const { path, copy } = await open(t);
    writeFileSync(path('source'), 'new');
    chmodSync(path('source'), 0o700);
    await copy(way, 'source', 'script');
    assert.equal(statSync(path('script')).mode & 0o777, 0o700);
    writeFileSync(path('target'), 'old and longer');
    chmodSync(path('target'), 0o640);
    symlinkSync('target', path('link'));
    await copy(way, 'source', 'link');
    assert.equal(readFileSync(path('target'), 'utf8'), 'new');
    assert.equal(statSync(path('target')).mode & 0o777, 0o640);
    assert.deepEqual(readdirSync(path('')).sort(), ['link', 'script', 'source', 'target']);
  });

  test(`a copy ${way} that is cancelled or fails leaves an earlier file as it was`, async (t) => {
    const { path, copy } = await open(t);
    writeFileSync(path('source'), randomBytes(16 * MIB));
    writeFileSync(path('target'), 'precious');

    const cancel = new AbortController();
    const cancelled = copy(way, 'source', 'target', {
      signal: cancel.signal,
      onProgress: ({ bytesTransferred }) => bytesTransferred > MIB && cancel.abort(),
    });
    await assert.rejects(cancelled, { name: 'AbortError', message: 'Transfer cancelled by user.' });
    await assert.rejects(copy(way, 'source', 'target', { signal: cancel.signal }), { name: 'AbortError' });
    await assert.rejects(copy(way, 'missing', 'target'), /no such file.*missing/i);
    mkdirSync(path('directory'));
    await assert.rejects(copy(way, 'directory', 'target'));

    assert.equal(readFileSync(path('target'), 'utf8'), 'precious');
    assert.deepEqual(readdirSync(path('')).sort(), ['directory', 'source', 'target']);
    await copy(way, 'source', 'target');
    assert.ok(readFileSync(path('target')).equals(readFileSync(path('source'))));
  });
}

test('a cancelled download leaves no part of a new file, and a download creates its directories', async (t) => {
  const { path, copy } = await open(t);
  writeFileSync(path('source'), randomBytes(16 * MIB));
  const cancel = new AbortController();
  const options = { signal: cancel.signal, onProgress: () => cancel.abort() };
  await assert.rejects(copy('down', 'source', 'a/b/target', options), { name: 'AbortError' });
  assert.ok(!existsSync(path('a/b/target')));
  await copy('down', 'source', 'c/d/target');
  assert.equal(statSync(path('c/d/target')).size, 16 * MIB);
});

test('a file that must be written in place gets its old content back when the copy is cancelled', async (t) => {
  const strict = await startSshServer({ unprivileged: true });
  t.after(() => strict.close());
  const { tab } = await open(t, strict);
  const source = join(temporaryDirectory(t), 'source');
  writeFileSync(source, randomBytes(16 * MIB));
  // Nobody but its owner can put another file into this directory.
  const directory = join(strict.homeOf('alice'), 'closed');
  const target = join(directory, 'target');
  mkdirSync(directory);
  writeFileSync(target, 'precious');
  chmodSync(target, 0o666);
  chmodSync(directory, 0o555);
  const cancel = new AbortController();
  const copying = backend.uploadFileFromLocalPath(tab.id, source, target, {
    signal: cancel.signal,
    onProgress: ({ bytesTransferred }) => bytesTransferred > MIB && cancel.abort(),
  });
  await assert.rejects(copying, { name: 'AbortError' });
  assert.equal(readFileSync(target, 'utf8'), 'precious');
  await backend.uploadFileFromLocalPath(tab.id, source, target);
  assert.equal(statSync(target).size, 16 * MIB);
  // Only root could remove it as it is.
  chmodSync(directory, 0o755);
});

test('a copy on a dead line can be cancelled', async (t) => {
  const relay = await startTcpRelay(server.port);
  t.after(() => relay.close());
  const { path, copy } = await open(t, server, relay.port);
  writeFileSync(path('source'), randomBytes(16 * MIB));
  const cancel = new AbortController();
  const copying = copy('up', 'source', 'target', {
    signal: cancel.signal,
    onProgress: () => {
      relay.stall();
      setTimeout(() => cancel.abort(), 100);
    },
  });
  await assert.rejects(copying, { name: 'AbortError' });
});

test('a server that allows two sessions serves copies as well', async (t) => {
  const strict = await startSshServer({ config: ['MaxSessions 2'] });
  t.after(() => strict.close());
  const { path, copy } = await open(t, strict);
  const files = ['a', 'b', 'c'];
  for (const file of files) writeFileSync(path(file), randomBytes(MIB));
  await Promise.all(
    files.map(async (file) => {
      await copy('up', file, `${file}-up`);
      await copy('down', `${file}-up`, `${file}-down`);
      assert.ok(readFileSync(path(`${file}-down`)).equals(readFileSync(path(file))));
    }),
  );
});

test('files that only seem empty arrive with their content', async (t) => {
  const { tab, path } = await open(t);
  await backend.downloadFileToLocalPath(tab.id, '/proc/version', path('version'));
  assert.equal(readFileSync(path('version'), 'utf8'), readFileSync('/proc/version', 'utf8'));
});

test('the time for a parallel transfer grows with the file, between its limits', () => {
  const cases = [
    [0, 45_000],
    [3 * MIB, 45_000],
    [3 * MIB + 1, 48_000],
    [10 * MIB, 120_000],
    [50 * MIB, 600_000],
    [9000 * MIB, 600_000],
  ];
  for (const [bytes, limit] of cases) assert.equal(getFastTransferTimeoutMs(bytes!), limit);
});

test('a router with files takes and gives large ones on its one channel', {
  skip: lacksRouter,
}, async (t) => {
  const { shell } = await startRouter(t);
  const device = await startSshServer({ users: { alice: shell }, config: ['MaxSessions 2'] });
  t.after(() => device.close());
  const { tab, path, copy } = await open(t, device, device.port, /\x1b\[2J\x1b\[H.*# /s);
  assert.equal(backend.isPosixShell(tab.id), false);
  const content = randomBytes(5 * MIB);
  writeFileSync(path('image'), content);
  await Promise.all([copy('up', 'image', 'there'), copy('up', 'image', 'there too')]);
  await Promise.all([copy('down', 'there', 'back'), copy('down', 'there too', 'back too')]);
  for (const name of ['back', 'back too']) assert.ok(readFileSync(path(name)).equals(content));
});
