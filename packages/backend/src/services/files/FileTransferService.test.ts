/*
 * Drives the transfer queue with a file service that moves no bytes: each transfer is parked under
 * its id until the test finishes or fails it, so queueing, cancelling, closing a tab and retention
 * can be checked at exact moments. Published snapshots are collected as short lines in `told`, and
 * `turn` lets pending promise work run between two steps. The tabs a, b and c are shared by the
 * tests, while the services and the log are new for each.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, describe, type TestContext, test } from 'node:test';
import type { FileTransferResult, FileTransferTaskSnapshot } from '@tovrel/shared/terminals/fileTransfers.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import type { TerminalService } from '../terminal/TerminalService.ts';
import { FileSystemService } from './FileSystemService.ts';
import {
  COMPLETED_TRANSFER_RETENTION_MS,
  FileTransferService,
  type FileTransferTaskRequest,
} from './FileTransferService.ts';
import type { FileTransferOptions } from './transfer/transferEntries.ts';

/** A transfer that goes as far as the test lets it. */
interface HeldTransfer {
  options: FileTransferOptions;
  finish(result: FileTransferResult): void;
  fail(error: Error): void;
}

class HeldFileSystemService extends FileSystemService {
  /** By transfer id. */
  readonly running = new Map<string, HeldTransfer>();

  /**
   * The promise ignores the abort signal, so a cancelled transfer stays unfinished until the test
   * calls `fail`. Entries are not taken out of `running`, whose keys therefore list everything
   * that was ever started, in order.
   */
  override transferEntries(...args: Parameters<FileSystemService['transferEntries']>) {
    const options = args[4]!;
    const { promise, resolve, reject } = Promise.withResolvers<FileTransferResult>();
    this.running.set(options.transferId!, { options, finish: resolve, fail: reject });
    return promise;
  }
}

const ONE_FILE: FileTransferResult = { mode: 'copy', totalBytes: 10, transferredFiles: 1, totalFiles: 1 };

/** Lets everything go on that waits for nothing but its turn. */
const turn = () => new Promise((resolve) => setImmediate(resolve));

describe('FileTransferService', () => {
  let terminals: TerminalService;
  let files: HeldFileSystemService;
  let transfers: FileTransferService;
  let told: string[];
  before(async () => {
    terminals = createTerminalService();
    terminals.setRawEventPublisher(() => {});
    for (const id of ['a', 'b', 'c']) {
      await terminals.createTerminal({ type: 'local', id, title: `Tab ${id}`, cols: 80, rows: 24 });
    }
  });
  after(() => {
    for (const { id } of terminals.getDisplayTerminals()) terminals.kill(id);
  });
  // A service refuses an id that it still holds, so a new one is needed for the tests to reuse ids
  // such as `one`.
  beforeEach(() => {
    files = new HeldFileSystemService(terminals);
    transfers = new FileTransferService(files, terminals);
    told = [];
    transfers.setRawEventPublisher((_channel, data) => {
      const { id, status, message } = data as FileTransferTaskSnapshot;
      told.push(`${id} ${status}: ${message}`);
    });
  });

  // The blank source path and the spaces around the target are there to be cleaned away; the first
  // full record below expects only `/x/log/` and `/target`.
  function start(transferId: string, request: Partial<FileTransferTaskRequest> = {}) {
    return transfers.startTransfer({
      transferId,
      origin: 'user',
      mode: 'copy',
      sourceTerminalId: 'a',
      sourcePaths: ['/x/log/', ' '],
      targetTerminalId: 'b',
      targetDirPath: ' /target ',
      ...request,
    });
  }

  const statusOf = (id: string) => transfers.getTransfer(id)?.status;

  test('is work that its tabs hold until it has ended', async () => {
    const untilFree = async (id: string) => {
      while (await terminals.holdsWork(id)) await turn();
    };
    // Lets earlier work in the shared tabs end first, so that the `true` below can only come from
    // this transfer.
    await Promise.all([untilFree('a'), untilFree('b')]);
    start('long');
    await turn();
    for (const id of ['a', 'b']) assert.equal(await terminals.holdsWork(id), true);
    files.running.get('long')!.finish(ONE_FILE);
    // A hold that was not released would keep this waiting forever.
    await Promise.all([untilFree('a'), untilFree('b')]);
  });

  test('tells every step of a task, and its requester once', async () => {
    const settled: FileTransferTaskSnapshot[] = [];
    const queued = start('one', { onSettled: (snapshot) => settled.push(snapshot), sessionId: 's' });
    // No `await` has come between, so the task may be announced but not yet started.
    assert.deepEqual(told, ['one queued: Transfer queued.'], 'nothing begins before the caller goes on');
    // The two times come from the real clock and are left out of the exact comparison.
    const { createdAt, updatedAt, ...record } = queued;
    assert.deepEqual(record, {
      id: 'one',
      origin: 'user',
      mode: 'copy',
      sourceTerminalId: 'a',
      sourceTerminalName: 'Tab a',
      sourceMachineIdentity: 'local://default',
      sourcePaths: ['/x/log/'],
      targetTerminalId: 'b',
      targetTerminalName: 'Tab b',
      targetMachineIdentity: 'local://default',
      targetDirPath: '/target',
      itemNames: ['log'],
      conflictStrategy: 'error',
      status: 'queued',
      bytesDone: 0,
      totalBytes: 0,
      transferredFiles: 0,
      totalFiles: 0,
      percent: 0,
      message: 'Transfer queued.',
      errorMessage: null,
      cancelRequested: false,
      sessionId: 's',
    });

    await turn();
    const { options, finish } = files.running.get('one')!;
    const progress = {
      mode: 'copy',
      totalBytes: 10,
      transferredFiles: 0,
      totalFiles: 1,
      eof: false,
    } as const;
    options.onProgress!({ ...progress, bytesTransferred: 0 });
    // 5 of 10 bytes gives the 50% in the messages below.
    options.onProgress!({ ...progress, bytesTransferred: 5 });
    finish({ ...ONE_FILE, notice: 'Left out a link.' });
    await turn();
    assert.deepEqual(told.slice(1), [
      'one scanning: Scanning transfer entries.',
      'one running: Transferring files (0%).',
      'one running: Transferring files (50%).',
      'one success: Copied 1 file. Left out a link.',
    ]);
    // A list of exactly one shows that the requester was told once, and with the same record that
    // the service keeps.
    assert.deepEqual(settled, [transfers.getTransfer('one')]);
    assert.equal(settled[0]?.notice, 'Left out a link.');
  });

  test('runs two at a time, and a cancelled one makes room for the next', async () => {
    for (const id of ['one', 'two', 'three', 'four']) start(id);
    await turn();
    // Both places are taken, so the other two wait in the queue.
    assert.deepEqual([...files.running.keys()], ['one', 'two']);

    // A queued task has nothing to stop and is cancelled at once; a second attempt finds it
    // settled and gets `null`.
    assert.equal(transfers.cancelTransfer('three')?.status, 'cancelled');
    assert.equal(transfers.cancelTransfer('three'), null);
    // A running task is only asked to stop. It keeps its place until its transfer has ended.
    assert.equal(transfers.cancelTransfer('one')?.message, 'Cancelling transfer.');
    assert.ok(files.running.get('one')!.options.signal!.aborted);
    files.running.get('one')!.fail(new Error('stopped'));
    await turn();
    const { status, errorMessage } = transfers.getTransfer('one')!;
    // The error that follows a cancellation is its expected result, so it is not reported as a
    // failure.
    assert.deepEqual([status, errorMessage], ['cancelled', null]);
    // `four` takes the free place, because the cancelled `three` has left the queue.
    assert.deepEqual([...files.running.keys()], ['one', 'two', 'four']);
  });

  test('the end of the process waits until what was half-written is gone', async () => {
    for (const id of ['one', 'two', 'three']) start(id);
    await turn();
    let hasEnded = false;
    const end = transfers.cancelAll().then(() => {
      hasEnded = true;
    });
    for (const id of ['one', 'two']) {
      const { options, fail } = files.running.get(id)!;
      assert.ok(options.signal?.aborted);
      // Checked before each of the two ends, so `cancelAll` is shown to wait for both and not just
      // for the first.
      assert.equal(hasEnded, false);
      fail(new Error('cleaned up'));
      await turn();
    }
    await end;
    assert.deepEqual(['one', 'two', 'three'].map(statusOf), Array(3).fill('cancelled'));
    // Two places became free during the shutdown, yet the queued task must not have used one.
    assert.ok(!files.running.has('three'));
  });

  test('a closed tab fails all of its tasks, whoever throws meanwhile', async (t) => {
    t.mock.method(console, 'warn', () => {});
    // Has its own tab because closing a shared one would spoil the other tests.
    await terminals.createTerminal({ type: 'local', id: 'd', title: 'Gone', cols: 80, rows: 24 });
    const fail = () => {
      throw new Error('listener');
    };
    // From here each way of telling somebody throws: the publisher, both listener sets and the
    // `onSettled` of two tasks. None may keep the remaining tasks from being failed.
    transfers.setRawEventPublisher(fail);
    transfers.updated.add(fail);
    transfers.settled.add(fail);
    start('one', { sourceTerminalId: 'd', onSettled: fail });
    start('two', { targetTerminalId: 'd', onSettled: fail });
    // With two places, `one` and `two` are running when the tab closes, while this one and `four`
    // are queued; a queued task must fail too.
    start('three', { targetTerminalId: 'd' });
    start('four');
    await turn();
    // Nothing is awaited before the messages are compared, so the tasks have to fail within this
    // call.
    terminals.kill('d');
    transfers.setRawEventPublisher(() => {});
    transfers.updated.clear();
    transfers.settled.clear();
    assert.deepEqual(
      ['one', 'two', 'three'].map((id) => transfers.getTransfer(id)?.message),
      [
        'File transfer failed because the source terminal tab was closed: Gone.',
        'File transfer failed because the target terminal tab was closed: Gone.',
        'File transfer failed because the target terminal tab was closed: Gone.',
      ],
    );

    await turn();
    assert.equal(statusOf('four'), 'scanning');
    // The parked transfer ends only now, long after its task failed. The task stays an error, and
    // its place was already freed by the closing: `four` and `five` fill both places and `six`
    // waits.
    files.running.get('one')!.finish(ONE_FILE);
    start('five');
    start('six');
    await turn();
    assert.deepEqual(
      ['one', 'four', 'five', 'six'].map(statusOf),
      ['error', 'scanning', 'scanning', 'queued'],
      'a late end neither counts nor frees a second place',
    );
  });

  test('lists open tasks, and settled ones for a quarter of an hour', async (t: TestContext) => {
    // `setImmediate` stays real, because `turn` depends on it.
    t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
    start('done', { origin: 'agent', agentRunId: 'run' });
    await turn();
    t.mock.timers.tick(1);
    start('open', { targetTerminalId: 'c' });
    files.running.get('done')!.finish(ONE_FILE);
    t.mock.timers.tick(1);
    // The task settles only here, after the tick, so its retention starts at this point of the
    // mocked clock.
    await turn();
    const ids = (options?: Parameters<FileTransferService['listTransfers']>[0]) =>
      transfers.listTransfers(options).map(({ id }) => id);
    assert.deepEqual(ids(), ['open']);
    // Sorted because the order of the list is not what is tested.
    assert.deepEqual(ids({ includeCompleted: true }).sort(), ['done', 'open']);
    assert.deepEqual(ids({ includeCompleted: true, origin: 'agent', agentRunId: 'run' }), ['done']);
    // The filter also finds a task by its target tab; the source here is `a`.
    assert.deepEqual(ids({ terminalId: 'c' }), ['open']);

    // A settled task keeps its id taken until it is removed.
    assert.throws(() => start('done'), { message: 'File transfer task already exists: done' });
    const removed: string[] = [];
    transfers.removed.add((id) => removed.push(id));
    // Moves the clock by exactly the retention time, which must be enough to remove the task and
    // announce it.
    t.mock.timers.tick(COMPLETED_TRANSFER_RETENTION_MS);
    assert.deepEqual([removed, transfers.getTransfer('done')], [['done'], null]);
  });

  test('refuses requests that can never work', () => {
    // Values are `unknown` so that wrongly typed requests can be written down. A number among the
    // paths is passed over like a blank one, which leaves none. Tabs `a` and `b` share one machine
    // identity, hence the last refusal.
    const refusals: [Partial<Record<keyof FileTransferTaskRequest, unknown>>, string][] = [
      [{ sourcePaths: 'x' }, 'sourcePaths must be an array.'],
      [{ sourcePaths: [' ', 5] }, 'sourcePaths must contain at least one path.'],
      [{ targetDirPath: null }, 'targetDirPath must be a string.'],
      [{ targetDirPath: ' ' }, 'targetDirPath must not be empty.'],
      [{ sourceTerminalId: 'x' }, 'Terminal x not found'],
      [
        { requireDistinctMachine: true },
        'File transfer tool requires two terminal tabs on different machines.',
      ],
    ];
    for (const [request, message] of refusals) {
      // The refusal must be thrown by the call itself, not by a later promise.
      assert.throws(() => start('one', request as Partial<FileTransferTaskRequest>), { message });
    }
    // A refused request leaves no task behind and publishes nothing.
    assert.deepEqual([told, transfers.listTransfers()], [[], []]);
  });
});
