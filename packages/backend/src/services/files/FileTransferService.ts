/*
 * Runs file transfers between terminal tabs as background tasks and leaves the copying itself to
 * the file system service. A request becomes a queued task, takes one of a limited number of run
 * slots, moves through scanning and running, and settles once as success, cancelled or error. Each
 * change replaces the task's snapshot, and copies of it go to the raw publisher and to the
 * listeners. A cancellation or a closed tab can meet a task at any of these stages, so flags on
 * the task guard both its settlement and its slot. Settled tasks stay in the map until their
 * retention time is over.
 */
import type { RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import {
  FILE_TRANSFER_REMOVED,
  FILE_TRANSFER_TERMINAL_STATUSES,
  FILE_TRANSFER_UPDATED,
  type FileTransferListOptions,
  type FileTransferProgress,
  type FileTransferRequest,
  type FileTransferTaskSnapshot,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { TerminalService } from '../terminal/TerminalService.ts';
import type { FileSystemService } from './FileSystemService.ts';
import { createTransferSnapshot } from './tasks/createTransferSnapshot.ts';
import { ReportBudget } from './tasks/ReportBudget.ts';
import { describeProgress, describeSuccess } from './tasks/transferMessages.ts';
import { isFileSystemTransferCancelledError } from './transfer/transferCancellation.ts';

const log = logger('FileTransferService');

/**
 * With two slots, a third transfer stays queued until one of the first two gives its slot back.
 */
const DEFAULT_TRANSFER_CONCURRENCY = 2;

/** How long a settled task can still be asked for. */
export const COMPLETED_TRANSFER_RETENTION_MS = 15 * 60 * 1000;

export interface FileTransferTaskRequest extends FileTransferRequest {
  /** Called once, when the task has settled. */
  onSettled?: (snapshot: FileTransferTaskSnapshot) => void;
  /** Fails when the transfer must not write there. */
  checkTarget?: (targetPath: string) => Promise<void>;
}

interface FileTransferTaskEntry {
  /**
   * Replaced as a whole by `#changeTask`, so a reference that was taken earlier does not show
   * later changes.
   */
  snapshot: FileTransferTaskSnapshot;
  readonly controller: AbortController;
  readonly request: FileTransferTaskRequest;
  readonly reports: ReportBudget;
  /**
   * True from the moment the queue hands over a slot until that slot is given back, which may be
   * before the transfer itself has returned.
   */
  holdsRunSlot: boolean;
  /**
   * Set before the final snapshot goes out, so whoever reacts to that update by cancelling gets
   * null.
   */
  isSettled: boolean;
}

/** Runs transfers between tabs in the background, a few at a time, and tells everybody how they go. */
export class FileTransferService {
  readonly updated = new Listeners<[FileTransferTaskSnapshot]>();
  readonly settled = new Listeners<[FileTransferTaskSnapshot]>();
  readonly removed = new Listeners<[transferId: string]>();
  readonly #files: FileSystemService;
  readonly #terminals: TerminalService;
  readonly #limit: number;
  /** In the order of their creation. */
  readonly #tasks = new Map<string, FileTransferTaskEntry>();
  /**
   * Ids that wait for a slot, the oldest first; a task that gets a slot leaves it before its work
   * begins.
   */
  #queue: string[] = [];
  /**
   * Raised in `#pumpQueue` and lowered in `#releaseRunSlot`, nowhere else; `holdsRunSlot` on the
   * tasks must agree with it.
   */
  #usedRunSlots = 0;
  #publisher: RawEventPublisher | undefined;

  constructor(files: FileSystemService, terminals: TerminalService, limit = DEFAULT_TRANSFER_CONCURRENCY) {
    this.#files = files;
    this.#terminals = terminals;
    this.#limit = limit;
    terminals.onTerminalClosed((terminalId) => this.#handleTerminalClosed(terminalId));
    // Answers true while the tab is the source or the target of a transfer that has not ended.
    terminals.addOtherWork((terminalId) => this.listTransfers({ terminalId }).length > 0);
  }

  setRawEventPublisher(publisher: RawEventPublisher): void {
    this.#publisher = publisher;
  }

  /** Queues a transfer; it begins only after the caller's own synchronous steps. */
  startTransfer(request: FileTransferTaskRequest): FileTransferTaskSnapshot {
    const snapshot = createTransferSnapshot(this.#terminals, request);
    const { id } = snapshot;
    if (this.#tasks.has(id)) throw new Error(`File transfer task already exists: ${id}`);
    // The request and its list of paths are copied, so a caller that changes its own array later
    // does not alter a waiting transfer.
    const task: FileTransferTaskEntry = {
      snapshot,
      controller: new AbortController(),
      request: { ...request, sourcePaths: [...request.sourcePaths] },
      reports: new ReportBudget(request.sourcePaths.length),
      holdsRunSlot: false,
      isSettled: false,
    };
    this.#tasks.set(id, task);
    this.#queue.push(id);
    // By now the task is in both the map and the queue, so a listener that cancels it in reaction
    // to this first update finds it there.
    this.#publish(task);
    this.#pumpQueue();
    return copyOf(task);
  }

  getTransfer(transferId: string): FileTransferTaskSnapshot | null {
    const task = this.#tasks.get(transferId);
    return task ? copyOf(task) : null;
  }

  /** The tasks that match, the latest change first. */
  listTransfers(options: FileTransferListOptions = {}): FileTransferTaskSnapshot[] {
    const { includeCompleted, origin, terminalId, sessionId, agentRunId } = options;
    // A filter that is left out lets every task pass, and those given must all match. Tasks
    // changed in the same millisecond keep the order of their creation, as the sort is stable.
    return [...this.#tasks.values()]
      .filter(
        ({ snapshot }) =>
          (includeCompleted === true || !hasEnded(snapshot)) &&
          (!origin || snapshot.origin === origin) &&
          (!terminalId || [snapshot.sourceTerminalId, snapshot.targetTerminalId].includes(terminalId)) &&
          (!sessionId || snapshot.sessionId === sessionId) &&
          (!agentRunId || snapshot.agentRunId === agentRunId),
      )
      .sort((a, b) => b.snapshot.updatedAt - a.snapshot.updatedAt)
      .map(copyOf);
  }

  /** Ends a queued task at once and asks a running one to stop; null for a task that has settled or is not there. */
  cancelTransfer(transferId: string): FileTransferTaskSnapshot | null {
    const task = this.#tasks.get(transferId);
    if (!task || task.isSettled) return null;
    // A queued task may hold a slot already while its microtask is pending. It has left the queue
    // then, and `#runTask` sees that it is settled, skips the work and gives the slot back.
    if (task.snapshot.status === 'queued') {
      this.#leaveQueue(task);
      this.#settleCancelled(task);
    } else {
      // The task keeps its slot and counts as not ended until `transferEntries` returns. If that
      // succeeds in spite of the signal, the task still settles as a success.
      task.controller.abort();
      this.#updateTask(task, { cancelRequested: true, message: 'Cancelling transfer.' });
    }
    return copyOf(task);
  }

  /** For the end of the process, which would leave half-written files behind; resolves when no task is at work. */
  async cancelAll(): Promise<void> {
    for (const { id } of this.listTransfers()) this.cancelTransfer(id);
    // One settlement need not be the last, so the list is read anew after each. Tasks that were
    // queued have settled in the loop above.
    while (this.listTransfers().length > 0) await this.settled.next();
  }

  #pumpQueue(): void {
    // With a limit of 2 and the queue a, b, c, the loop starts a and b and stops at two used
    // slots; c follows when `#releaseRunSlot` pumps again.
    while (this.#usedRunSlots < this.#limit && this.#queue.length > 0) {
      const task = this.#tasks.get(this.#queue.shift()!);
      if (task?.snapshot.status !== 'queued') continue;
      task.holdsRunSlot = true;
      this.#usedRunSlots++;
      // The slot is counted before the work begins, so the loop cannot overshoot the limit. The
      // microtask lets `startTransfer` return first.
      queueMicrotask(() => this.#runTask(task));
    }
  }

  async #runTask(task: FileTransferTaskEntry): Promise<void> {
    try {
      if (!task.isSettled) await this.#transfer(task);
    } catch (error) {
      // Nobody awaits this promise, so an error that escapes `#transfer` ends here instead of as
      // an unhandled rejection.
      log.warn(`Unhandled transfer failure (${task.snapshot.id}):`, error);
    } finally {
      this.#releaseRunSlot(task);
    }
  }

  async #transfer(task: FileTransferTaskEntry): Promise<void> {
    // From here on the status is no longer queued, so a cancellation goes through the abort
    // signal.
    this.#updateTask(task, {
      status: 'scanning',
      startedAt: Date.now(),
      message: 'Scanning transfer entries.',
    });
    const { id, mode, conflictStrategy, sourceTerminalId, targetTerminalId, targetDirPath } = task.snapshot;
    try {
      const result = await this.#files.transferEntries(
        sourceTerminalId,
        task.request.sourcePaths,
        targetTerminalId,
        targetDirPath,
        {
          mode,
          conflictStrategy,
          chunkSize: task.request.chunkSize,
          transferId: id,
          signal: task.controller.signal,
          checkTarget: task.request.checkTarget,
          onProgress: (progress) => this.#showProgress(task, progress),
        },
      );
      const { totalBytes, transferredFiles, totalFiles, notice } = result;
      this.#settleTask(task, {
        status: 'success',
        bytesDone: totalBytes,
        totalBytes,
        transferredFiles,
        totalFiles,
        percent: 100,
        message: describeSuccess(result),
        ...(notice && { notice }),
      });
    } catch (error) {
      // After an abort, whatever error comes out counts as a cancellation. If a closed tab caused
      // the abort, the task has already settled as failed and this changes nothing.
      if (task.controller.signal.aborted || isFileSystemTransferCancelledError(error)) {
        this.#settleCancelled(task);
      } else {
        this.#settleFailed(task, messageOf(error));
      }
    }
  }

  #showProgress(task: FileTransferTaskEntry, progress: FileTransferProgress): void {
    // A late report must not turn a settled task back to running.
    if (task.isSettled) return;
    const { bytesTransferred, totalBytes, transferredFiles, totalFiles, eof } = progress;
    this.#changeTask(task, {
      status: 'running',
      bytesDone: bytesTransferred,
      totalBytes,
      transferredFiles,
      totalFiles,
      ...describeProgress(progress),
    });
    // The snapshot takes in each report, but publishing is rationed by the budget; a report with
    // `eof` goes out even when the budget refuses.
    if (task.reports.spend() || eof) this.#publish(task);
  }

  #handleTerminalClosed(terminalId: string): void {
    for (const task of this.#tasks.values()) {
      const { sourceTerminalId, sourceTerminalName, targetTerminalId, targetTerminalName } = task.snapshot;
      if (task.isSettled || ![sourceTerminalId, targetTerminalId].includes(terminalId)) continue;
      // Where one tab is both source and target, the message names the source.
      const [side, name] =
        sourceTerminalId === terminalId ? ['source', sourceTerminalName] : ['target', targetTerminalName];
      this.#leaveQueue(task);
      task.controller.abort();
      // Settles in the same synchronous run as the abort, before the rejection that it causes can
      // reach `#transfer` and be recorded as a cancellation.
      this.#settleFailed(
        task,
        `File transfer failed because the ${side} terminal tab was closed: ${name || terminalId}.`,
      );
      // Frees the slot without waiting for the transfer to return; the later release in `#runTask`
      // finds the flag cleared. The pump may hand the slot to another queued task of the closed
      // tab, which this loop then reaches before its microtask runs.
      this.#releaseRunSlot(task);
    }
  }

  #leaveQueue({ snapshot }: FileTransferTaskEntry): void {
    this.#queue = this.#queue.filter((id) => id !== snapshot.id);
  }

  /** What a transfer holds of the limit is given back once, however many ways it ends. */
  #releaseRunSlot(task: FileTransferTaskEntry): void {
    if (!task.holdsRunSlot) return;
    task.holdsRunSlot = false;
    this.#usedRunSlots--;
    this.#pumpQueue();
  }

  #settleCancelled(task: FileTransferTaskEntry): void {
    this.#settleTask(task, { status: 'cancelled', cancelRequested: true, message: 'Transfer cancelled.' });
  }

  #settleFailed(task: FileTransferTaskEntry, message: string): void {
    this.#settleTask(task, { status: 'error', message, errorMessage: message });
  }

  #settleTask(task: FileTransferTaskEntry, outcome: Partial<FileTransferTaskSnapshot>): void {
    // The first outcome wins; later ones are dropped without an update.
    if (task.isSettled) return;
    task.isSettled = true;
    this.#updateTask(task, { ...outcome, completedAt: Date.now() });
    log.attempt('The settle callback', undefined, () => task.request.onSettled?.(copyOf(task)));
    this.settled.notify(copyOf(task));
    // `unref` keeps the pending timer from holding the process open for the retention time.
    setTimeout(() => this.#forget(task.snapshot.id), COMPLETED_TRANSFER_RETENTION_MS).unref();
  }

  #forget(transferId: string): void {
    // Deleted before anybody is told, so a receiver that asks for the task at once gets null.
    this.#tasks.delete(transferId);
    log.attempt('The publisher', undefined, () => this.#publisher?.(FILE_TRANSFER_REMOVED, { transferId }));
    this.removed.notify(transferId);
  }

  #updateTask(task: FileTransferTaskEntry, changes: Partial<FileTransferTaskSnapshot>): void {
    this.#changeTask(task, changes);
    this.#publish(task);
  }

  #changeTask(task: FileTransferTaskEntry, changes: Partial<FileTransferTaskSnapshot>): void {
    // `updatedAt` comes last, so no change can override it; `listTransfers` sorts by it.
    task.snapshot = { ...task.snapshot, ...changes, updatedAt: Date.now() };
  }

  #publish(task: FileTransferTaskEntry): void {
    log.attempt('The publisher', undefined, () => this.#publisher?.(FILE_TRANSFER_UPDATED, copyOf(task)));
    this.updated.notify(copyOf(task));
  }
}

/**
 * "Terminal" in the constant's name means final here and has nothing to do with terminal tabs.
 */
function hasEnded({ status }: FileTransferTaskSnapshot): boolean {
  return FILE_TRANSFER_TERMINAL_STATUSES.includes(status);
}

/** Receivers may change what they get. */
function copyOf({ snapshot }: FileTransferTaskEntry): FileTransferTaskSnapshot {
  return { ...snapshot, sourcePaths: [...snapshot.sourcePaths], itemNames: [...snapshot.itemNames] };
}
