const MAX_HISTORY = 20;

export interface ScheduledRunRecord {
  /** The time for which the task was fired. */
  at: string;
  ok: boolean;
  durationMs: number;
  error?: string;
}

export interface RunUnderWay {
  /** The time for which the task was fired. */
  at: string;
  /** How many firings were left out because of it. */
  skipped: number;
}

interface TaskHistory {
  records: readonly ScheduledRunRecord[];
  failures: number;
  underWay: readonly RunUnderWay[];
}

const NOTHING: TaskHistory = { records: [], failures: 0, underWay: [] };

/** The latest runs of each task, in memory. */
export class RunHistoryStore {
  readonly #tasks = new Map<string, TaskHistory>();

  /** A run has begun; answers a function that takes its record. */
  begin(taskId: string, at: string): (record: ScheduledRunRecord) => void {
    const run: RunUnderWay = { at, skipped: 0 };
    this.#change(taskId, ({ underWay }) => ({ underWay: [...underWay, run] }));
    return (record) => {
      this.#change(taskId, ({ underWay }) => ({ underWay: underWay.filter((other) => other !== run) }));
      this.record(taskId, record);
    };
  }

  record(taskId: string, record: ScheduledRunRecord): void {
    this.#change(taskId, ({ records, failures }) => ({
      records: [...records, record].slice(-MAX_HISTORY),
      failures: record.ok ? 0 : failures + 1,
    }));
  }

  /** A firing was left out because the run before it is still under way, which counts as a failure. */
  skip(taskId: string): void {
    const [run] = this.underWay(taskId);
    if (run) run.skipped++;
    this.#change(taskId, ({ failures }) => ({ failures: failures + 1 }));
  }

  /** Oldest first. */
  history(taskId: string): readonly ScheduledRunRecord[] {
    return this.#of(taskId).records;
  }

  /** Oldest first. */
  underWay(taskId: string): readonly RunUnderWay[] {
    return this.#of(taskId).underWay;
  }

  /** Counts on beyond the records that are kept. */
  consecutiveFailures(taskId: string): number {
    return this.#of(taskId).failures;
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

  /** Forgets what is over of one task, or of all of them. */
  clear(taskId?: string): void {
    for (const id of taskId ? [taskId] : this.#tasks.keys())
      this.#change(id, () => ({ records: [], failures: 0 }));
  }

  #of(taskId: string): TaskHistory {
    return this.#tasks.get(taskId) ?? NOTHING;
  }

  #change(taskId: string, change: (history: TaskHistory) => Partial<TaskHistory>): void {
    const history = this.#of(taskId);
    this.#tasks.set(taskId, { ...history, ...change(history) });
  }
}
