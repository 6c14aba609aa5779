/*
 * Takes one upload through two states and checks what the close question lists in each. The store
 * and its page live on from round to round, so the rounds build on each other.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FileTransferTaskSnapshot } from '@tovrel/shared/terminals/fileTransfers.ts';
import { listedTab, standInPage } from '../../../tests/drivers/standInWindow.ts';

test('the main window asks before it ends a transfer, and not after one', async (t) => {
  const { host, started } = standInPage(t);
  const store = await started();
  store.reconcileTerminalTabs({ terminals: [listedTab('web-01')] });
  const close = t.mock.method(korvash.windowControls, 'close', async () => {});
  for (const [status, asked] of [
    ['running', ['dump.sql, site -> web-01']],
    ['success', undefined],
  ] as const) {
    const task = {
      id: 'upload',
      status,
      itemNames: ['dump.sql', 'site'],
      targetTerminalName: 'web-01',
      updatedAt: 1,
    };
    host.push('filesystem:transferTaskUpdated', task as unknown as FileTransferTaskSnapshot);
    // Drops the running round's question, since a close without losses leaves it standing.
    store.closing.stay();
    // The open tab counts as work in both rounds.
    assert.equal(store.closing.mayClose(), false);
    await store.closing.ask();
    assert.deepEqual(store.closing.question?.transfers, asked);
    assert.equal(close.mock.callCount(), asked ? 0 : 1);
  }
});
