/*
 * Tests what a file holds after `overwriteFile` and related writes succeed, fail half-way or
 * compete with each other. Failures are provoked for real where possible, by a limit on file size,
 * a full disk or a cut connection, and by mocked methods otherwise. Several tests repeat the same
 * steps for the tabs `local` and `alice`, and check the results directly on the local disk, which
 * both tabs write to.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { lacksDisk, mountDisk } from '@tovrel/testing/mountDisk.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openTestTabs } from '@tovrel/testing/testTabs.ts';
import { SSHBackend } from '../../ssh/SSHBackend.ts';
import { RemoteDrafts } from '../../ssh/sftp/RemoteDrafts.ts';
import { FileSystemService } from '../FileSystemService.ts';
import { overwriteFile } from './overwriteFile.ts';

/**
 * The trailing colon sets the soft limit and leaves the hard one alone, so the test can raise it
 * again afterwards. It applies to the whole test process.
 */
const limitFileSize = (bytes: number | 'unlimited') =>
  execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`]);

test('a write that finds no room leaves the old content, or says that it could not', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const [path, link, fresh] = ['file', 'link', 'fresh'].map((name) => join(directory, name));
  // The old text of 4075 bytes fits under the limit of 4096, the new one of 4 × 1100 = 4400 does
  // not. So the write fails with EFBIG, yet there is room to put the old content back.
  const old = Buffer.alloc(4075, 'old\n');
  writeFileSync(path, old);
  linkSync(path, link);
  const longer = 'new\n'.repeat(1100);

  limitFileSize(4096);
  t.after(() => limitFileSize('unlimited'));
  const files = new FileSystemService(terminalService);
  for (const write of [
    () => overwriteFile(terminalService, tab.id, path, longer, old),
    () => files.writeFileBase64(tab.id, path, btoa(longer)),
  ]) {
    await assert.rejects(write, /EFBIG.*The old content was put back/);
    assert.deepEqual([readFileSync(path), readFileSync(link)], [old, old]);
  }
  // Without old bytes there is nothing to put back, so the error can merely warn.
  await assert.rejects(
    overwriteFile(terminalService, tab.id, path, longer, undefined),
    /EFBIG.*may be incomplete/,
  );
  // A failed write to a new name must leave no file behind, as the listing of the directory shows.
  await assert.rejects(overwriteFile(terminalService, tab.id, fresh, longer, undefined), /EFBIG/);
  assert.deepEqual(readdirSync(directory).sort(), ['file', 'link']);
});

test('a file that is written in place keeps its room on a disk that somebody keeps full', {
  skip: lacksDisk('ext4'),
}, async (t) => {
  const { terminals, close } = await openTestTabs();
  t.after(close);
  const disk = mountDisk(t, 'ext4');
  const files = new FileSystemService(terminals);
  const source = join(temporaryDirectory(t), 'source');
  // The old content takes 100,000 bytes, `newer` 80,000 and `longer` 400,000. On a full disk the
  // shorter text fits into the room that the file has already, the longer one does not.
  const old = 'old\n'.repeat(25_000);
  const [newer, longer] = [20_000, 100_000].map((lines) => 'new\n'.repeat(lines)) as [string, string];
  const path = (name: string) => join(disk.path, name, 'file');
  const ways: [name: string, write: (tab: string, text: string) => Promise<unknown>][] = [
    ['saved', (tab, text) => files.writeTextFile(tab, path(`saved-${tab}`), text)],
    [
      'copied',
      (tab, text) => {
        writeFileSync(source, text);
        return terminals.uploadFileFromLocalPath(tab, source, path(`copied-${tab}`));
      },
    ],
  ];
  // Each way of writing gets its own directory and file for each tab, so no case starts from what
  // another has left.
  const names = ways.flatMap(([way]) => ['local', 'alice'].map((tab) => `${way}-${tab}`));
  for (const name of names) {
    mkdirSync(join(disk.path, name));
    // The flush makes the file take its blocks now; otherwise they might be allocated only after
    // the disk has been filled.
    writeFileSync(path(name), old, { flush: true });
    // Not even root can put another file beside it.
    disk.close(name);
  }
  await disk.keepFull();
  for (const [way, write] of ways)
    for (const tab of ['local', 'alice']) {
      // The failing write comes first: the shorter one after it shows that the file did not lose
      // its room in between.
      await assert.rejects(write(tab, longer), /no space left|disk may be full/);
      assert.ok(readFileSync(path(`${way}-${tab}`), 'utf8') === old, `${way}-${tab} keeps its old content`);
      await write(tab, newer);
      assert.ok(readFileSync(path(`${way}-${tab}`), 'utf8') === newer, `${way}-${tab}`);
    }
});

test('a save keeps what a file is, and nobody meets half of it', async (t) => {
  const { terminals, close } = await openTestTabs();
  t.after(close);
  for (const id of ['local', 'alice']) {
    const directory = temporaryDirectory(t);
    const path = (name: string) => join(directory, name);
    const save = (name: string, text: string) => overwriteFile(terminals, id, path(name), text, undefined);
    writeFileSync(path('file'), 'a'.repeat(900_000));
    chmodSync(path('file'), 0o640);
    symlinkSync('file', path('link'));
    let isSaved = false;
    // Not awaited yet, so that the loop below can read the file while the save is under way.
    const saving = save('link', 'b'.repeat(900_000)).finally(() => {
      isSaved = true;
    });
    // Each look must find 900,000 equal letters, either all old or all new. `nextTurn` gives the
    // save a chance to go on, as the synchronous reads alone would block it.
    while (!isSaved) {
      assert.match(readFileSync(path('file'), 'latin1'), /^(?:a{900000}|b{900000})$/);
      await nextTurn();
    }
    await saving;
    assert.equal(readFileSync(path('file'), 'latin1')[0], 'b');
    // The mask leaves the permission bits and drops those for the type of the file.
    assert.equal(statSync(path('file')).mode & 0o777, 0o640);
    assert.ok(lstatSync(path('link')).isSymbolicLink());

    // With a second hard link, the save must change the content that both names share; a new file
    // under one name would leave the other with the old text.
    linkSync(path('file'), path('other name'));
    await save('file', 'both');
    assert.equal(readFileSync(path('other name'), 'utf8'), 'both');
    // A save through a link whose target is missing must create the target and keep the link.
    symlinkSync('missing', path('dangling'));
    await save('dangling', 'found');
    assert.equal(readFileSync(path('missing'), 'utf8'), 'found');
    // Lists exactly the expected names, so a leftover draft would fail the test.
    assert.deepEqual(readdirSync(directory).sort(), ['dangling', 'file', 'link', 'missing', 'other name']);
  }
});

test('of two saves that began with the same text, the second is refused, also by a link', async (t) => {
  const { terminals, close } = await openTestTabs();
  t.after(close);
  const directory = temporaryDirectory(t);
  const path = join(directory, 'file');
  // Makes `link/file` a second path to the same file, so the two saves must take turns by the real
  // path and not by the one given.
  symlinkSync('.', join(directory, 'link'));
  // The first round starts without a file, the second with one that holds `old`; there `alice`
  // goes through the link.
  for (const old of [undefined, 'old']) {
    if (old) writeFileSync(path, old);
    // A text for a file that is not there yet replaces nothing.
    const oldBytes = Buffer.from(old ?? '');
    const saves = await Promise.allSettled([
      overwriteFile(terminals, 'local', path, 'by local', oldBytes),
      overwriteFile(terminals, 'alice', old ? join(directory, 'link/file') : path, 'by alice', oldBytes),
    ]);
    // Either save may come first, so the content is compared with the text of whichever was
    // fulfilled.
    const written = saves.findIndex(({ status }) => status === 'fulfilled');
    assert.deepEqual(saves.map(({ status }) => status).sort(), ['fulfilled', 'rejected']);
    assert.equal(readFileSync(path, 'utf8'), `by ${['local', 'alice'][written]}`);
  }
});

test('the old content outlives a connection that is lost within the write', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const path = join(directory, 'file');
  const old = Buffer.from('old\n');
  // With reads failing too, the code can neither find the file unchanged nor put the old bytes
  // back, so it has to keep a copy. The failed read before the write does not stop it.
  for (const method of ['writeFile', 'writeFileBytes', 'readFile'] as const) {
    t.mock.method(terminalService, method, async () => {
      throw new Error('No response from server');
    });
  }
  await assert.rejects(overwriteFile(terminalService, tab.id, path, 'new', old), ({ message }: Error) => {
    // Takes the path of the copy from the end of the message and reads it on this machine.
    const copy = /may be incomplete now: .* old content in (.*)$/.exec(message)![1]!;
    assert.deepEqual(readFileSync(copy), old);
    return true;
  });
});

test('a save whose line is lost half-way says that the file is whole', async (t) => {
  const { host, port, keyPath: privateKeyPath, close } = await startSshServer();
  t.after(close);
  const relay = await startTcpRelay(port);
  t.after(relay.close);
  const terminals = createTerminalService({ backends: { ssh: new SSHBackend() } });
  // Set up before the terminal is created, so that an early change to ready is not missed.
  const ready = new Promise<void>((resolve) =>
    terminals.setRawEventPublisher(() => {
      if (terminals.getAllTerminals().some(({ runtimeState }) => runtimeState === 'ready')) resolve();
    }),
  );
  await terminals.createTerminal({
    ...{ type: 'ssh', id: 'alice', title: 'web-01', cols: 80, rows: 24 },
    ...{ host, port: relay.port, username: 'alice', authMethod: 'privateKey', privateKeyPath },
  });
  t.after(() => terminals.kill('alice'));
  await ready;
  const path = join(temporaryDirectory(t), 'file');
  writeFileSync(path, 'old');
  // Cuts the relay at the moment a draft would be added, when the connection is up and the save
  // has begun.
  t.mock.method(RemoteDrafts.prototype, 'add', relay.cut);
  await assert.rejects(
    overwriteFile(terminals, 'alice', path, 'new', Buffer.from('old')),
    /holds either all of its old or all of its new content/,
  );
  // Read from the disk directly, since the tab's own connection is gone.
  assert.equal(readFileSync(path, 'utf8'), 'old');
});

test('texts that are written to one file at once do not mix, and a pipe holds up nobody', async (t) => {
  const { terminals, close } = await openTestTabs();
  t.after(close);
  const directory = temporaryDirectory(t);
  // The lengths differ, so a short text written over the start of a long one would leave a tail
  // and match neither.
  const texts = ['a'.repeat(900_000), 'b'.repeat(300_000)];
  execFileSync('mkfifo', [join(directory, 'pipe')]);
  for (const id of ['local', 'alice']) {
    const path = join(directory, id);
    const write = (text: string) => overwriteFile(terminals, id, path, text, undefined);
    for (let round = 0; round < 3; round++) {
      await Promise.all(texts.map(write));
      assert.ok(texts.includes(readFileSync(path, 'utf8')), id);
    }
    // Nobody reads from the pipe, so opening it for writing could wait forever; the save must
    // refuse it instead.
    const writing = overwriteFile(terminals, id, join(directory, 'pipe'), 'x', undefined);
    await assert.rejects(writing, /is a pipe or a device/);
  }
});
