/*
 * Sorts a flat list of transfer tasks into the sections and counts of one tab's panel. A task is
 * first checked for its relation to the tab, then for whether it has finished, and finished ones
 * are kept only for a short time. The caller supplies the clock, so the model must be built again
 * for expired tasks to disappear.
 */
import {
  FILE_TRANSFER_TERMINAL_STATUSES,
  type FileTransferStatus,
  type FileTransferTaskSnapshot as Task,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import { compareText } from './entryOrder.ts';

/** How long a finished task stays in the list. */
export const TRANSFER_TERMINAL_DISPLAY_MS = 7000;

export interface TransferSection {
  kind: 'current' | 'background' | 'recent';
  tasks: Task[];
}

export interface FileSystemTransferPanelModel {
  /** None is empty. */
  sections: TransferSection[];
  /**
   * These overlap: a running background task is counted in both `running` and `background`, so
   * `total` is not their sum.
   */
  counts: Record<'running' | 'scanning' | 'queued' | 'background' | 'recent' | 'total', number>;
}

export function isTransferFinished({ status }: Task): boolean {
  return FILE_TRANSFER_TERMINAL_STATUSES.includes(status);
}

export function doesFileTransferRelateToTerminal(task: Task, terminalId: string | null): boolean {
  // Without an active terminal no task relates, which leaves only the agent's transfers in the
  // panel.
  return (
    Boolean(terminalId) && (task.targetTerminalId === terminalId || task.sourceTerminalId === terminalId)
  );
}

export function shouldRetainTerminalTransfer(task: Task, now: number): boolean {
  // The limit is inclusive. A task without `updatedAt` counts as changed at time 0, so with a
  // present-day clock it is dropped at once.
  return now - (task.updatedAt || 0) <= TRANSFER_TERMINAL_DISPLAY_MS;
}

export function compareStableFileTransferTasks(left: Task, right: Task): number {
  // Ids break ties in natural order, t2 before t10, so rows do not swap places as progress comes
  // in.
  return (left.createdAt || 0) - (right.createdAt || 0) || compareText(left.id, right.id);
}

export function sortStable(tasks: readonly Task[]): Task[] {
  return tasks.toSorted(compareStableFileTransferTasks);
}

export function appendSection(
  sections: TransferSection[],
  kind: TransferSection['kind'],
  tasks: Task[],
): void {
  if (tasks.length > 0) sections.push({ kind, tasks: sortStable(tasks) });
}

/** A panel shows the transfers of its tab and all of the agent's, but not the user's between other tabs. */
export function buildFileSystemTransferPanelModel(
  tasks: readonly Task[],
  activeTerminalId: string | null,
  now: number,
): FileSystemTransferPanelModel {
  const current: Task[] = [];
  const background: Task[] = [];
  const recent: Task[] = [];
  for (const task of tasks) {
    const relates = doesFileTransferRelateToTerminal(task, activeTerminalId);
    if (!relates && task.origin !== 'agent') continue;
    // The relation to the tab splits only unfinished tasks; finished ones share `recent`, whoever
    // started them.
    if (!isTransferFinished(task)) (relates ? current : background).push(task);
    else if (shouldRetainTerminalTransfer(task, now)) recent.push(task);
  }
  const sections: TransferSection[] = [];
  appendSection(sections, 'current', current);
  appendSection(sections, 'background', background);
  appendSection(sections, 'recent', recent);
  const shown = sections.flatMap((section) => section.tasks);
  // Counts what the sections hold, so tasks of other tabs and expired ones do not figure in it.
  const count = (status: FileTransferStatus) => shown.filter((task) => task.status === status).length;
  const counts = {
    running: count('running'),
    scanning: count('scanning'),
    queued: count('queued'),
    background: background.length,
    recent: recent.length,
    total: shown.length,
  };
  return { sections, counts };
}
