/*
 * Keeps one snapshot per transfer id, fed by the answers to start and cancel requests and by
 * snapshots that callers pass in. All of them go through one batch method, which asks a comparison
 * function whether a snapshot may replace the held one. Stale news is thereby dropped, whatever
 * its order of arrival.
 */
import type {
  FileTransferRequest,
  FileTransferStatus,
  FileTransferTaskSnapshot,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import { makeAutoObservable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';

/**
 * The three final statuses share a rank, so between them only time and bytes decide.
 */
const FILE_TRANSFER_STATUS_RANK: Record<FileTransferStatus, number> = {
  queued: 0,
  scanning: 1,
  running: 2,
  success: 3,
  error: 3,
  cancelled: 3,
};

/** Answers, pushes and the first listing arrive in any order: the later time wins, then the stage, then the progress. */
export function shouldApplyFileTransferTaskSnapshot(
  existing: FileTransferTaskSnapshot | undefined,
  incoming: FileTransferTaskSnapshot,
): boolean {
  if (!existing) return true;
  // A difference of 0 is falsy and hands over to the next criterion: at equal times, 'cancelled'
  // with 0 bytes leads 'running' with 9 by 3 - 2 = 1.
  const lead =
    incoming.updatedAt - existing.updatedAt ||
    FILE_TRANSFER_STATUS_RANK[incoming.status] - FILE_TRANSFER_STATUS_RANK[existing.status] ||
    incoming.bytesDone - existing.bytesDone;
  // A full tie also applies, so the newest arrival replaces its equal.
  return lead >= 0;
}

/** The window's mirror of every transfer that the host runs, whoever started it. */
export class FileTransfers {
  fileTransferTasks: Readonly<Record<string, FileTransferTaskSnapshot>> = {};

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  applyFileTransferTasks(snapshots: readonly FileTransferTaskSnapshot[]): void {
    // Working on a copy lets snapshots of one batch compete with each other and publishes them in
    // a single assignment.
    const tasks = new Map(Object.entries(this.fileTransferTasks));
    let changed = false;
    for (const snapshot of snapshots) {
      if (!shouldApplyFileTransferTaskSnapshot(tasks.get(snapshot.id), snapshot)) continue;
      tasks.set(snapshot.id, snapshot);
      changed = true;
    }
    // When everything was stale the old object stays, and observers are not woken.
    if (changed) this.fileTransferTasks = Object.fromEntries(tasks);
  }

  applyFileTransferTaskUpdate(snapshot: FileTransferTaskSnapshot): void {
    this.applyFileTransferTasks([snapshot]);
  }

  removeFileTransferTask(transferId: string): void {
    if (!Object.hasOwn(this.fileTransferTasks, transferId)) return;
    const { [transferId]: _removed, ...others } = this.fileTransferTasks;
    this.fileTransferTasks = others;
  }

  async startFileTransfer(request: FileTransferRequest): Promise<FileTransferTaskSnapshot> {
    const snapshot = await korvash.filesystem.startTransfer(request);
    this.applyFileTransferTaskUpdate(snapshot);
    return snapshot;
  }

  /** Null for a task that has settled already. */
  async cancelFileTransferTask(transferId: string): Promise<FileTransferTaskSnapshot | null> {
    const snapshot = await korvash.filesystem.cancelTransferTask(transferId);
    if (snapshot) this.applyFileTransferTaskUpdate(snapshot);
    return snapshot;
  }
}
