/*
 * Runs two transfers under one id against a file service that does nothing until its signal
 * aborts, and looks at pushes, errors and the answers of cancel.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import type { FileTransferOptions } from '@tovrel/backend/services/files/transfer/transferEntries.ts';
import type { FileTransferProgress } from '@tovrel/shared/terminals/fileTransfers.ts';
import { EntryTransfers } from './EntryTransfers.ts';

test('progress is thinned out, and a second transfer of an id cancels the first and can be cancelled itself', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1000 });
  let running: FileTransferOptions = {};
  const transfers = new EntryTransfers({
    async transferEntries(_source, _paths, _target, _directory, options = {}) {
      running = options;
      // Its own error is not the one expected below: run has to replace it, because the signal was
      // aborted.
      await once(options.signal!, 'abort');
      throw new Error('The stream broke off.');
    },
  });
  const pushed: number[] = [];
  const page = {
    send: (_channel: string, progress: unknown) =>
      void pushed.push((progress as FileTransferProgress).bytesTransferred),
  };
  const start = () =>
    assert.rejects(transfers.run(page, 'a', ['/x'], 'b', '/', { transferId: ' id ' }), {
      message: 'Transfer cancelled by user.',
    });

  const first = start();
  // 2048 comes 120 ms after the first push. 67583 is 65535 bytes further, one short of the step,
  // and 67584 reaches it. The last goes out for its eof.
  for (const [ms, bytesTransferred, eof] of [
    [0, 0],
    [10, 1024],
    [110, 2048],
    [1, 67_583],
    [1, 67_584],
    [1, 67_585, 1],
  ]) {
    t.mock.timers.tick(ms!);
    running.onProgress!({ bytesTransferred, eof: eof === 1 } as FileTransferProgress);
  }
  assert.deepEqual(pushed, [0, 2048, 67_584, 67_585]);

  const second = start();
  await first;
  // The first run has cleaned up by now without removing the entry of the second.
  assert.deepEqual([transfers.cancel(' '), transfers.cancel('id')], [false, true]);
  await second;
  assert.equal(transfers.cancel('id'), false);
});
