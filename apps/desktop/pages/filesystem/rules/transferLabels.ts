/*
 * Turns transfer tasks and the panel model into the texts that a transfer list shows. Wording
 * comes from the translation table passed in, while names, routes and amounts come from the task.
 * A requested cancellation overrides the status text until the task has finished, and both the
 * status and the detail label rely on the same check for it.
 */
import type {
  FileTransferStatus,
  FileTransferTaskSnapshot as Task,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { formatFileSize } from './formatFileSize.ts';
import {
  type FileSystemTransferPanelModel,
  isTransferFinished,
  type TransferSection,
} from './transferPanelModel.ts';

type Texts = TranslationTable['filesystem'];

const DOT = ' · ';

export function transferHeaderSummary(t: Texts, { counts }: FileSystemTransferPanelModel): string {
  const { running, scanning, queued, background, recent } = counts;
  // A count of 0 gives a falsy part that the filter drops, so no stray separator appears. Recent
  // transfers are mentioned only when nothing is running, scanning or queued.
  const parts = [
    running && t.transferSummaryRunning(running),
    scanning && t.transferSummaryScanning(scanning),
    queued && t.transferSummaryQueued(queued),
    background && t.transferSummaryBackground(background),
    running + scanning + queued === 0 && recent && t.transferSummaryRecent(recent),
  ];
  return parts.filter(Boolean).join(DOT);
}

export function getTransferSectionLabel(t: Texts, kind: TransferSection['kind']): string {
  return {
    current: t.transferSectionCurrent,
    background: t.transferSectionBackground,
    recent: t.transferSectionRecent,
  }[kind];
}

/**
 * Expects at least one item name; three items starting with 'a' give "a +2".
 */
export function getTransferNameLabel({ itemNames: [first, ...others] }: Task): string {
  return others.length > 0 ? `${first} +${others.length}` : first;
}

export function getTransferStatusLabel(t: Texts, task: Task): string {
  if (isCancelling(task)) return t.transferCancelling;
  // The `Record` type makes a new status fail to compile until it has a label here.
  const labels: Record<FileTransferStatus, string> = {
    queued: t.transferQueued,
    scanning: t.transferScanning,
    running: t.transferRunning,
    success: t.transferCompleted,
    cancelled: t.transferCancelled,
    error: t.transferFailed,
  };
  return labels[task.status];
}

export function getTransferProgressLabel(task: Task): string {
  // Bytes are preferred once their total is known. Otherwise files are counted, and while the
  // number of files is unknown or 0, the items stand in: two items with none done give "0/2".
  if (task.totalBytes > 0) return `${formatFileSize(task.bytesDone)} / ${formatFileSize(task.totalBytes)}`;
  return `${task.transferredFiles}/${task.totalFiles || task.itemNames.length}`;
}

export function getTransferRouteLabel(task: Task): string {
  const source = task.sourceTerminalName || task.sourceTerminalId;
  const target = task.targetTerminalName || task.targetTerminalId;
  return `${source} -> ${target}${DOT}${task.targetDirPath}`;
}

export function getTransferDetailLabel(t: Texts, task: Task): string {
  const route = getTransferRouteLabel(task);
  // The order matters: an error hides everything else, and cancelling hides the waiting and
  // scanning texts. A running task shows its route even if it has a message; a finished one shows
  // its message first.
  if (task.errorMessage) return task.errorMessage;
  if (isCancelling(task)) return t.transferCancelling;
  if (task.status === 'queued') return t.transferWaitingForSlot + DOT + route;
  if (task.status === 'scanning') return (task.message || t.transferScanning) + DOT + route;
  return (isTransferFinished(task) && task.message) || route;
}

function isCancelling(task: Task): boolean {
  return task.cancelRequested && !isTransferFinished(task);
}
