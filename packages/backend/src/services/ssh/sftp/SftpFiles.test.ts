import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  chownSync,
  closeSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacksDisk, mountDisk } from '@tovrel/testing/mountDisk.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openSshTab } from '@tovrel/testing/network/sshTab.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SSHBackend } from '../SSHBackend.ts';

const server = await startSshServer();
after(() => server.close());
const backend = new SSHBackend();
const CUT_SAVES = 10;

/** A tab and an empty directory on its machine. */
async function open(t: TestContext) {
  const tab = await openSshTab(t, backend, server);
  await tab.until(/Initializing SFTP channel/);
  const directory = temporaryDirectory(t);
  return { id: tab.id, path: (name: string) => join(directory, name), directory };
}

test('a directory is listed with directories first, links as links, by any way of writing its path', async (t) => {
  const { id, path, directory } = await open(t);
  for (const name of ['file10', 'File2', 'a', 'back\\slash']) writeFileSync(path(name), name);
  for (const name of ['b', 'A']) mkdirSync(path(name));
  chmodSync(path('A'), 0o750);
  symlinkSync('b', path('link'));

  const entries = await backend.listDirectory(id, `${directory}//`);
  assert.deepEqual(
    entries.map(({ name }) => name),
    ['A', 'b', 'a', 'back\\slash', 'File2', 'file10', 'link'],
  );
  const { modifiedAt, ...first } = entries[0]!;
  assert.equal(modifiedAt, new Date(Math.floor(lstatSync(path('A')).mtimeMs / 1000) * 1000).toISOString());
  assert.deepEqual(
    { ...first, size: 0 },
    { name: 'A', path: path('A'), isDirectory: true, isSymbolicLink: false, size: 0, mode: '0750' },
  );
  assert.equal(String(await backend.readFile(id, entries[3]!.path)), 'back\\slash');
  assert.equal(entries[4]?.size, 5);
  assert.deepEqual([entries[6]?.isDirectory, entries[6]?.isSymbolicLink], [false, true]);

  writeFileSync(join(server.homeOf('alice'), 'at-home'), '');
  const atHome = (await backend.listDirectory(id, '.')).find(({ name }) => name === 'at-home');
  assert.equal(atHome?.path, join(server.homeOf('alice'), 'at-home'));
  await assert.rejects(
    backend.listDirectory(id, path('missing')),
    new Error(`Failed to list remote directory "${path('missing')}": No such file (code: 2)`),
  );
});

test('a directory of thousands is listed whole', async (t) => {
  const { id, path, directory } = await open(t);
  for (let index = 0; index < 3000; index++) writeFileSync(path(`file-${index}`), '');
  assert.equal((await backend.listDirectory(id, directory)).length, 3000);
});

test('a server that hangs over one directory, as over a dead mount, serves the others again', async (t) => {
  const sftp = 'echo $$ > pid; exec /usr/lib/openssh/sftp-server';
  const hanging = await startSshServer({ sftp });
  t.after(() => hanging.close());
  const tab = await openSshTab(t, backend, hanging);
  // A real time limit of its start could not be lifted while the clock is a stand-in, and would hold up the test's end.
  await tab.until(/korvash_precmd/);
  const home = hanging.homeOf('alice');
  const pid = Number(readFileSync(join(home, 'pid')));
  assert.ok(pid > 0);
  process.kill(pid, 'SIGSTOP');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const listing = backend.listDirectory(tab.id, home);
  await nextTurn();
  t.mock.timers.tick(60_000);
  await assert.rejects(listing, /The server did not answer/);
  t.mock.timers.reset();
  assert.ok((await backend.listDirectory(tab.id, home)).length > 0);
});

test('a path over which a server hangs costs no more than two of its sessions, until it answers', async (t) => {
  const hanging = await startSshServer({ config: ['MaxSessions 4'] });
  t.after(() => hanging.close());
  const tab = await openSshTab(t, backend, hanging);
  await tab.until(/korvash_precmd/);
  const directory = temporaryDirectory(t);
  const pipe = join(directory, 'pipe');
  execFileSync('mkfifo', [pipe]);
  // The server waits for a writer as it would for a file server that has gone.
  const read = () => backend.readFileChunk(tab.id, pipe, 0, 1, { totalSizeHint: 1 });
  const list = async () => (await backend.listDirectory(tab.id, directory)).map(({ name }) => name);

  for (let channel = 1; channel <= 2; channel++) {
    assert.deepEqual(await list(), ['pipe']);
    // Behind its answer no other one is due, whose real time limit could not be lifted while the clock is a stand-in.
    await backend.statFile(tab.id, directory);
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const reading = read();
    await nextTurn();
    t.mock.timers.tick(60_000);
    await assert.rejects(reading, new Error('The server did not answer'));
    t.mock.timers.reset();
  }
  await assert.rejects(read(), new Error(`The server did not answer before, and still hangs over ${pipe}`));
  assert.deepEqual(await list(), ['pipe']);

  const writer = openSync(pipe, 'r+');
  t.after(() => closeSync(writer));
  await waitFor('the server to serve the path again', async () => {
    const failure = await read().then(
      () => '',
      ({ message }) => message,
    );
    return !failure.includes('hangs');
  });
});

test('each request that a lost line leaves open fails with its own path alone', async (t) => {
  const relay = await startTcpRelay(server.port);
  t.after(() => relay.close());
  const tab = await openSshTab(t, backend, server, { port: relay.port });
  await tab.until(/Initializing SFTP channel/);
  await backend.statFile(tab.id, '/');
  relay.stall();
  const names = ['/a', '/b', '/c'];
  const requests = names.map((name) => backend.statFile(tab.id, name).catch(({ message }) => message));
  await nextTurn();
  relay.cut();
  assert.deepEqual(
    await Promise.all(requests),
    names.map((name) => `No response from server: ${name}`),
  );
});

test('a pipe and a device are not read, which would hold up every other request or never end', async (t) => {
  const { id, path } = await open(t);
  execFileSync('mkfifo', [path('pipe')]);
  for (const special of [path('pipe'), '/dev/zero']) {
    await assert.rejects(backend.readFile(id, special), /is a pipe or a device/);
  }
});

test('files are read whole, in parts, and where the system makes them up', async (t) => {
  const { id, path } = await open(t);
  const content = randomBytes(1_200_000);
  writeFileSync(path('file'), content);
  assert.deepEqual(Buffer.from(await backend.readFile(id, path('file'))), content);
  assert.match(String(await backend.readFile(id, '/proc/cpuinfo')), /processor/);

  const read = async (offset: number, size: number, totalSizeHint?: number) => {
    const { chunk, ...rest } = await backend.readFileChunk(id, path('file'), offset, size, { totalSizeHint });
    assert.deepEqual(Buffer.from(chunk), content.subarray(offset, offset + rest.bytesRead));
    return rest;
  };
  const totalSize = content.length;
  assert.deepEqual(await read(0, 1), { bytesRead: 1, totalSize, nextOffset: 1, eof: false });
  assert.deepEqual(await read(70_000, 200_000), {
    bytesRead: 200_000,
    totalSize,
    nextOffset: 270_000,
    eof: false,
  });
  assert.equal((await read(0, -5)).bytesRead, 262_144);
  assert.deepEqual(await read(totalSize, 9), { bytesRead: 0, totalSize, nextOffset: totalSize, eof: true });
  assert.deepEqual(await read(totalSize - 3, 9, totalSize + 5), {
    bytesRead: 3,
    totalSize: totalSize + 5,
    nextOffset: totalSize,
    eof: false,
  });
  assert.deepEqual(await backend.statFile(id, path('file')), {
    exists: true,
    isDirectory: false,
    size: totalSize,
    mode: statSync(path('file')).mode & 0o777,
  });
  assert.deepEqual(await backend.statFile(id, path('missing')), { exists: false, isDirectory: false });
});

test('a save leaves a file whole, whenever its line is lost', async (t) => {
  const relay = await startTcpRelay(server.port, { delayMs: 5 });
  t.after(() => relay.close());
  const directory = temporaryDirectory(t);
  const contents = ['a', 'b'].map((letter) => letter.repeat(200_000));
  let refused = 0;
  for (let cut = 0; cut < CUT_SAVES; cut++) {
    const tab = await openSshTab(t, backend, server, { port: relay.port });
    await tab.until(/korvash_precmd/);
    const path = join(directory, `file-${cut}`);
    writeFileSync(path, contents[0]!);
    const saving = backend.writeFile(tab.id, path, contents[1]!).catch(() => refused++);
    // From the first request to the time that a save takes.
    await pause((cut / CUT_SAVES) * 150);
    relay.cut();
    await saving;
    await server.idle();
    assert.ok(contents.includes(readFileSync(path, 'utf8')), `cut ${cut}`);
  }
  assert.ok(refused > 0);
  // The next connection clears away what the lost ones have left.
  const tab = await openSshTab(t, backend, server, { port: relay.port });
  await tab.until(/Initializing SFTP channel/);
  while (readdirSync(directory).some((name) => name.endsWith('.part'))) await pause(20);
});

test('a file that cannot be replaced without taking something from it is written in place', async (t) => {
  const strict = await startSshServer({ unprivileged: true });
  t.after(() => strict.close());
  const tab = await openSshTab(t, backend, strict);
  await tab.until(/Initializing SFTP channel/);
  const home = strict.homeOf('alice');
  mkdirSync(join(home, 'closed'));
  // Only root can leave a file there that is not the user's own.
  for (const name of process.getuid?.() === 0 ? ['closed/file', 'of-another'] : ['closed/file']) {
    const path = join(home, name);
    writeFileSync(path, 'a much longer text');
    chmodSync(path, 0o666);
    chmodSync(join(home, 'closed'), 0o555);
    const { ino, uid } = statSync(path);
    await backend.writeFile(tab.id, path, 'new');
    assert.equal(readFileSync(path, 'utf8'), 'new');
    assert.deepEqual([statSync(path).ino, statSync(path).uid], [ino, uid]);
  }
  assert.deepEqual(readdirSync(join(home, 'closed')), ['file']);
  // Only root could remove it as it is.
  chmodSync(join(home, 'closed'), 0o755);

  const path = join(home, 'protected');
  writeFileSync(path, 'old', { mode: 0o444 });
  const { uid, gid } = statSync(home);
  chownSync(path, uid, gid);
  await assert.rejects(backend.writeFile(tab.id, path, 'new'), /Permission denied/);
  assert.equal(readFileSync(path, 'utf8'), 'old');
});

test('a save over a busy host keeps the other names of its file', async (t) => {
  const busy = await startSshServer();
  t.after(() => busy.close());
  const home = busy.homeOf('alice');
  const path = join(home, 'file');
  writeFileSync(path, 'old');
  linkSync(path, join(home, 'other'));
  const tab = await openSshTab(t, backend, busy);
  await tab.until(/Initializing SFTP channel/);
  writeFileSync(join(home, '.bashrc'), 'sleep 5');
  await backend.writeFile(tab.id, path, 'new');
  assert.equal(readFileSync(join(home, 'other'), 'utf8'), 'new');
});

test('a save and a copy over a link go to its file, also where the server does not tell which that is', async (t) => {
  for (const requests of ['', '-P realpath']) {
    const server = await startSshServer({ sftp: `/usr/lib/openssh/sftp-server ${requests}` });
    t.after(() => server.close());
    const home = server.homeOf('alice');
    writeFileSync(join(home, 'file'), 'old');
    writeFileSync(join(home, 'source'), 'copied');
    symlinkSync('file', join(home, 'link'));
    const tab = await openSshTab(t, backend, server);
    await tab.until(/Initializing SFTP channel/);
    await backend.writeFile(tab.id, join(home, 'link'), 'saved');
    assert.equal(readFileSync(join(home, 'file'), 'utf8'), 'saved');
    await backend.uploadFileFromLocalPath(tab.id, join(home, 'source'), join(home, 'link'));
    assert.equal(readFileSync(join(home, 'file'), 'utf8'), 'copied');
    assert.ok(lstatSync(join(home, 'link')).isSymbolicLink());
  }
});

test('a server that cuts no open file gets the whole text all the same', async (t) => {
  const strict = await startSshServer({ sftp: '/usr/lib/openssh/sftp-server -P fsetstat' });
  t.after(() => strict.close());
  const path = join(strict.homeOf('alice'), 'app.log');
  writeFileSync(path, 'a much longer text');
  const tab = await openSshTab(t, backend, strict);
  await tab.until(/Initializing SFTP channel/);
  await backend.writeFile(tab.id, path, 'new');
  assert.equal(readFileSync(path, 'utf8'), 'new');
});

test('a disk that can only be read is named as the reason', { skip: lacksDisk('ext4') }, async (t) => {
  const { id } = await open(t);
  const disk = mountDisk(t, 'ext4');
  const path = (name: string) => join(disk.path, name);
  writeFileSync(path('file'), 'old');
  disk.protect();
  for (const change of [
    () => backend.writeFile(id, path('file'), 'new'),
    () => backend.writeFile(id, path('new'), 'new'),
    () => backend.createDirectory(id, path('new')),
    () => backend.renamePath(id, path('file'), path('new')),
    () => backend.deletePath(id, path('file')),
  ])
    await assert.rejects(change, /^Error: Read-only file system: \//);
});

test('a draft that the server refuses to remove is removed by a later connection', async (t) => {
  const strict = await startSshServer({
    sftp: '[ -e strict ] && set -- -P remove,posix-rename; exec /usr/lib/openssh/sftp-server $@',
  });
  t.after(() => strict.close());
  const home = strict.homeOf('alice');
  const drafts = () => readdirSync(home).filter((name) => name.endsWith('.part'));
  const path = join(home, 'file');
  writeFileSync(path, 'old');
  writeFileSync(join(home, 'strict'), '');
  const tab = await openSshTab(t, backend, strict);
  await tab.until(/Initializing SFTP channel/);
  await backend.writeFile(tab.id, path, 'new');
  assert.deepEqual([readFileSync(path, 'utf8'), drafts().length], ['new', 1]);
  await backend.kill(tab.id);
  rmSync(join(home, 'strict'));
  await openSshTab(t, backend, strict);
  while (drafts().length > 0) await pause(20);
});

test('a file written in parts becomes one file, whatever interrupts the parts', async (t) => {
  const { id, path } = await open(t);
  const write = (offset: number, text: string, options = {}) =>
    backend.writeFileChunk(id, path('file'), offset, text, options);
  const content = () => readFileSync(path('file'), 'utf8');

  await assert.rejects(write(5, 'late'), { code: 2 });
  writeFileSync(path('file'), 'something much longer');
  assert.deepEqual(await write(0, 'größe', { truncate: true }), { writtenBytes: 7, nextOffset: 7 });
  assert.deepEqual(await write(7, '-', { truncate: true }), { writtenBytes: 1, nextOffset: 8 });
  await backend.renamePath(id, path('file'), path('moved'));
  await backend.renamePath(id, path('moved'), path('file'));
  await write(8, 'end', { close: true });
  assert.equal(content(), 'größe-end');
  await write(0, 'G');
  assert.equal(content(), 'Größe-end');

  const large = randomBytes(1_048_576);
  await backend.writeFileChunk(id, path('large'), 0, large, { close: true });
  assert.deepEqual(readFileSync(path('large')), large);
});

test('creating never overwrites, and deleting never follows a link', async (t) => {
  const { id, path } = await open(t);
  await backend.createDirectory(id, path('tree'));
  await backend.createFile(id, path('tree/file'));
  await backend.createFile(id, path('tree/other'));
  symlinkSync('/nowhere', path('dangling'));
  for (const existing of ['tree/file', 'dangling']) {
    for (const create of [
      () => backend.createFile(id, path(existing)),
      () => backend.createDirectory(id, path(existing)),
      () => backend.renamePath(id, path('tree/other'), path(existing)),
    ]) {
      await assert.rejects(create, { message: `Path already exists: ${path(existing)}` });
    }
  }

  mkdirSync(path('precious'));
  writeFileSync(path('precious/file'), 'kept');
  for (let index = 0; index < 40; index++) {
    mkdirSync(path(`tree/${index}/deep`), { recursive: true });
    writeFileSync(path(`tree/${index}/deep/file`), '');
    symlinkSync(path('precious'), path(`tree/${index}/link`));
  }
  symlinkSync('precious', path('link'));
  await backend.deletePath(id, path('link/'), { recursive: true });
  await assert.rejects(backend.deletePath(id, path('tree')), { code: 4 });
  await backend.deletePath(id, path('tree'), { recursive: true });
  assert.deepEqual(readdirSync(path('')).sort(), ['dangling', 'precious']);
  assert.equal(readFileSync(path('precious/file'), 'utf8'), 'kept');
  await assert.rejects(backend.deletePath(id, path('tree')), { code: 2 });
});

test('start files that print something where SFTP begins are named as the reason', async (t) => {
  const noisy = await startSshServer({ sftp: '/usr/lib/openssh/sftp-server' });
  t.after(() => noisy.close());
  writeFileSync(join(noisy.homeOf('alice'), '.bashrc'), 'echo Welcome');
  const tab = await openSshTab(t, backend, noisy);
  await tab.until(/korvash_precmd/);
  await assert.rejects(backend.listDirectory(tab.id, '/'), /start files of its shell print something/);
});
