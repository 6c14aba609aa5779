/*
 * Holds run records in one module-level list, which is gone when the process ends.
 */
import type { PlaybookRunRecord } from './runRecords.ts';

const HISTORY_LIMIT_DEFAULT = 50;

let history: PlaybookRunRecord[] = [];

export function rememberPlaybookRun(record: PlaybookRunRecord, limit = HISTORY_LIMIT_DEFAULT): void {
  // A new array replaces the old, so a list handed out earlier does not change. With a limit of 2,
  // a third record pushes out the first.
  history = [record, ...history].slice(0, limit);
}

/**
 * The latest sequential runs of this process, newest first.
 * @public
 */
export function listPlaybookRuns(): readonly PlaybookRunRecord[] {
  return history;
}

/** @public */
export function getPlaybookRun(runId: string): PlaybookRunRecord | undefined {
  return history.find((record) => record.runId === runId);
}

/** @public */
export function clearPlaybookRuns(): void {
  history = [];
}
