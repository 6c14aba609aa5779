/*
 * Breaks transfers off midway, by a cancel, a vanished share, a closed tab or a lost connection,
 * and checks what is left on both sides. The tests share one set of tabs and one file service,
 * opened before the first test. They run in order, and the order matters: one of them closes bob
 * for good, so a test that needs bob has to stand above it. Most wait for a progress report to do
 * the damage, then compare the directories on disk with what they held before.
 */
import assert from 'node:assert/strict';
import { readdirSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { lacksShares, mountShare } from '@tovrel/testing/mountShare.ts';
import { openTestTabs, type TestTabs } from '@tovrel/testing/testTabs.ts';
import { makePlaces, readTree } from '@tovrel/testing/testTrees.ts';
import { AutoReconnect } from '../../terminal/tabs/AutoReconnect.ts';
import { FileSystemService } from '../FileSystemService.ts';
import { FileTransferService, type FileTransferTaskRequest } from '../FileTransferService.ts';

const MIB = 1024 * 1024;
/**
 * Far more than the one MiB after which the tests strike, so that the blow falls while this file
 * is still under way.
 */
const LARGE_FILE_BYTES = 256 * MIB;

describe('a transfer that ends in the middle of a file', () => {
  let tabs: TestTabs;
  let files: FileSystemService;
  before(async () => {
    tabs = await openTestTabs();
    files = new FileSystemService(tabs.terminals);
  });
  after(() => tabs.close());

  for (const [source, target] of [
    ['local', 'local'],
    ['local', 'alice'],
    ['alice', 'local'],
    ['alice', 'bob'],
  ] as const) {
    test(`from ${source} to ${target}, when cancelled, leaves whole files and all sources`, async (t) => {
      const { from, to } = makePlaces(t, { 'd/small': 'x', 'd/large': '' });
      // Stretches the empty file to its full length without the test having to write 256 MiB
      // itself.
      truncateSync(join(from, 'd/large'), LARGE_FILE_BYTES);
      const controller = new AbortController();
      const transfer = files.transferEntries(source, [join(from, 'd')], target, to, {
        // Within one machine a move is over at once.
        mode: source === target ? 'copy' : 'move',
        signal: controller.signal,
        onProgress: ({ bytesTransferred }) => {
          // The small file has a single byte, so a count above one MiB can only be reached inside
          // the large one.
          if (bytesTransferred > MIB) controller.abort();
        },
      });
      await assert.rejects(transfer, {
        message: 'Transfer cancelled by user.',
        code: 'KORVASH_FS_TRANSFER_CANCELLED',
      });
      // The end waits a second for the removal of what was begun, which may take longer on a busy machine.
      while (readdirSync(join(to, 'd')).length > 1) await setTimeout(10);
      assert.deepEqual(readdirSync(join(to, 'd')), ['small']);
      // Even the small file, which had arrived whole, is still at the source: a cancelled move
      // must not have deleted anything there.
      assert.deepEqual(readdirSync(join(from, 'd')), ['large', 'small']);
    });
  }

  for (const step of ['listDirectory', 'createDirectory', 'renamePath'] as const) {
    test(`is cancelled at once although ${step} gets no answer`, async (t) => {
      const { from, to } = makePlaces(t, { 'd/x': 'x' });
      const controller = new AbortController();
      // The promise never settles, so only the signal can end the transfer. The abort waits for
      // setImmediate so that it comes after the call has been made and its answer is being
      // awaited.
      t.mock.method(tabs.terminals, step, () => {
        setImmediate(() => controller.abort());
        return new Promise<never>(() => {});
      });
      const options = { mode: 'move', signal: controller.signal };
      await assert.rejects(files.transferEntries('alice', [join(from, 'd')], 'bob', to, options), {
        message: 'Transfer cancelled by user.',
      });
    });
  }

  test('to a share that has gone goes on once it is back, and holds up no other', {
    skip: lacksShares,
  }, async (t) => {
    const share = await mountShare(t);
    // Two hundred tiny files, d/0 to d/199, each holding its own number, so that a missing or
    // mixed-up file shows in the comparison.
    const tree = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`d/${index}`, `${index}`]));
    const { from, to } = makePlaces(t, tree);
    const gone = Promise.withResolvers<void>();
    const copyTo = (place: string, onProgress = () => {}) =>
      files.transferEntries('local', [join(from, 'd')], 'local', place, { mode: 'copy', onProgress });
    let steps = 0;
    const transfer = copyTo(share.path, () => {
      // Strikes once, at the 50th report; later reports find a higher count and return.
      if (++steps !== 50) return;
      share.goAway();
      gone.resolve();
    });
    await gone.promise;
    t.mock.timers.enable({ apis: ['setTimeout'] });
    t.mock.timers.tick(10 * 60_000);
    t.mock.timers.reset();
    // The first transfer has not been awaited yet and its share is still away, so this copy can
    // only finish if the two do not wait for each other.
    await copyTo(to);
    assert.deepEqual(readTree(join(to, 'd')), readTree(join(from, 'd')));
    share.comeBack();
    // Resolves rather than rejects: the loss of the share delays the transfer and does not fail
    // it.
    await transfer;
    assert.deepEqual(readTree(join(share.path, 'd')), readTree(join(from, 'd')));
  });

  test('from a tab that is closed fails at once, and its remainder goes away', async (t) => {
    const { from, to } = makePlaces(t, { 'd/small': 'x', 'd/large': '' });
    truncateSync(join(from, 'd/large'), LARGE_FILE_BYTES);
    const transfers = new FileTransferService(files, tabs.terminals);
    transfers.updated.add(({ bytesDone, status }) => {
      if (status === 'running' && bytesDone > MIB) tabs.terminals.kill('bob');
    });
    transfers.startTransfer({
      origin: 'user',
      mode: 'move',
      sourceTerminalId: 'bob',
      sourcePaths: [join(from, 'd')],
      targetTerminalId: 'alice',
      targetDirPath: to,
    });
    // Asked for in the same turn as the start, with no await between, so that the end of the task
    // cannot slip past unheard.
    const [{ status, message }] = await transfers.settled.next();
    assert.deepEqual(
      [status, message],
      ['error', 'File transfer failed because the source terminal tab was closed: Tab bob.'],
    );
    // Checked before the wait below: at the moment of failure a remainder may still lie there, but
    // not under the name of the finished file.
    assert.ok(!readdirSync(join(to, 'd')).includes('large'));
    while (readdirSync(join(to, 'd')).length > 1) await setTimeout(10);
    assert.deepEqual(readdirSync(join(to, 'd')), ['small']);
    assert.deepEqual(readdirSync(join(from, 'd')), ['large', 'small']);
  });

  for (const [target, before] of [
    ['elsewhere', {}],
    ['alice', { large: 'old' }],
  ] as const) {
    test(`to tab ${target}, when its connection is lost, says so and leaves nothing once that is back`, async (t) => {
      // The last argument fills the target beforehand: nothing for one tab, an older file of the
      // same name for the other.
      const { from, to } = makePlaces(t, { large: '' }, before);
      // The tab stays lost until the test connects it again.
      t.mock.method(AutoReconnect.prototype, 'delayForAttempt', () => 60_000);
      truncateSync(join(from, 'large'), LARGE_FILE_BYTES);
      const transfers = new FileTransferService(files, tabs.terminals);
      transfers.updated.add(({ bytesDone, status }) => {
        // Typed into the tab's shell, this kills the shell's parent process, which takes the
        // connection down from the far side; the carriage return acts as Enter.
        if (status === 'running' && bytesDone > MIB) tabs.terminals.write(target, 'kill -9 $PPID\r');
      });
      const request: FileTransferTaskRequest = {
        origin: 'user',
        mode: 'copy',
        sourceTerminalId: 'local',
        sourcePaths: [join(from, 'large')],
        targetTerminalId: target,
        targetDirPath: to,
        overwrite: true,
      };
      transfers.startTransfer(request);
      const message = `Tab ${target} is disconnected`;
      assert.equal((await transfers.settled.next())[0].message, message);
      // A new transfer is refused by a throw at the call itself, not by a task that fails later,
      // while the listing below rejects its promise.
      assert.throws(() => transfers.startTransfer(request), { message });
      await assert.rejects(files.listDirectory(target, to), { message });

      // With the connection gone the remainder cannot be removed yet, so the target still differs
      // from its former state.
      assert.notDeepEqual(readTree(to), before);
      await tabs.terminals.reconnectTerminal(target);
      while (readdirSync(to).length > Object.keys(before).length) await setTimeout(10);
      // For alice this means that the old file is intact despite the overwrite: new content must
      // not touch it before it is complete.
      assert.deepEqual(readTree(to), before);
    });
  }
});
