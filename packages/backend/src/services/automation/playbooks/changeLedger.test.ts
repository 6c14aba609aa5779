/*
 * Checks that the end of a change survives a write that fails, and that the next process to open
 * the file finds it.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openSqliteDatabase } from '../../../util/disk/openSqliteDatabase.ts';
import { ChangeLedger } from './changeLedger.ts';

test('a change whose end the disk has refused is not called aborted once there is room again', (t) => {
  t.mock.method(console, 'error', () => {});
  t.mock.method(console, 'warn', () => {});
  const filePath = join(temporaryDirectory(t), 'changes.sqlite');
  const ledger = new ChangeLedger({ filePath });
  ledger.createChange({ changeId: 'c', playbookId: 'p', playbookName: 'p' });
  assert.ok(ledger.approveChange('c') && ledger.markExecuting('c'));
  // Stands for a full disk, which refuses the write as well.
  const disk = openSqliteDatabase(filePath);
  // Without its table the update cannot be prepared, so the end stays queued in the ledger.
  // Closing the ledger, after the table is back, writes it.
  disk.exec('ALTER TABLE changes RENAME TO away');
  ledger.finishChange('c', 'committed', undefined, 'run');
  disk.exec('ALTER TABLE away RENAME TO changes');
  disk.close();
  ledger.close();

  const next = new ChangeLedger({ filePath });
  // Zero shows that the change was no longer "executing" when the second ledger opened the file.
  assert.equal(next.markStaleChangesAborted(), 0);
  assert.equal(next.getChange('c')?.change.status, 'committed');
  next.close();
});
