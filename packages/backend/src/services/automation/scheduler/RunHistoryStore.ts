const MAX_HISTORY = 20;

export interface ScheduledRunRecord {
  /** The time for which the task was fired. */
  at: string;
  ok: boolean;
  durationMs: number;
  error?: string;
}

/** The latest runs of each task, in memory. */
export class RunHistoryStore {
  readonly #tasks = new Map<string, { records: ScheduledRunRecord[]; failures: number }>();

  record(taskId: string, record: ScheduledRunRecord): void {
    this.#tasks.set(taskId, {
      records: [...this.history(taskId), record].slice(-MAX_HISTORY),
      failures: record.ok ? 0 : this.consecutiveFailures(taskId) + 1,
    });
  }

  /** Oldest first. */
  history(taskId: string): readonly ScheduledRunRecord[] {
    return this.#tasks.get(taskId)?.records ?? [];
  }

  /** Counts on beyond the records that are kept. */
  consecutiveFailures(taskId: string): number {
    return this.#tasks.get(taskId)?.failures ?? 0;
  }

  /** From 0 to 1; 1 for a task that never ran. */
  successRate(taskId: string): number {
    const records = this.history(taskId);
    return records.length === 0 ? 1 : records.filter(({ ok }) => ok).length / records.length;
  }

  avgDurationMs(taskId: string): number {
    const records = this.history(taskId);
    const total = records.reduce((sum, { durationMs }) => sum + durationMs, 0);
    return records.length === 0 ? 0 : Math.round(total / records.length);
  }

  /** Forgets one task, or all of them. */
  clear(taskId?: string): void {
    if (taskId) this.#tasks.delete(taskId);
    else this.#tasks.clear();
  }
}
