/*
 * Checks that applying two snapshots of one task in either order keeps the same one, and that
 * removal leaves no entry.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FileTransferStatus, FileTransferTaskSnapshot } from '@tovrel/shared/terminals/fileTransfers.ts';
import { FileTransfers } from './FileTransfers.ts';

test('of two snapshots of a task the later one stays, in whichever order they come', () => {
  const at = (updatedAt: number, status: FileTransferStatus, bytesDone: number) =>
    ({ id: 'task', updatedAt, status, bytesDone }) as FileTransferTaskSnapshot;
  // The second of each pair must win: by time despite fewer bytes, by stage, by a final status
  // over more progress, and by bytes alone.
  const pairs = [
    [at(1, 'running', 9), at(2, 'queued', 0)],
    [at(1, 'queued', 0), at(1, 'scanning', 0)],
    [at(1, 'running', 9), at(1, 'cancelled', 0)],
    [at(1, 'running', 1), at(1, 'running', 2)],
  ];
  for (const pair of pairs) {
    for (const order of [pair, pair.toReversed()]) {
      const transfers = new FileTransfers();
      transfers.applyFileTransferTasks(order);
      assert.equal(transfers.fileTransferTasks.task, pair[1]);
      transfers.removeFileTransferTask('task');
      assert.deepEqual(transfers.fileTransferTasks, {});
    }
  }
});
