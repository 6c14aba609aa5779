import type {
  AgentRunFilter,
  AgentRunModelUsage,
  AgentRunRecord,
  AgentRunStatus,
  AgentRunSummary,
  AgentRunUsageEvent,
} from '@tovrel/shared/chat/agentRuns.ts';
import { renderMentionText } from '@tovrel/shared/chat/mentionText.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { openRequiredDatabase, type SqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { withoutNulls } from '../../util/withoutNulls.ts';

const log = logger('AgentRunLedger');

export const AGENT_RUN_LEDGER_FILE_NAME = 'korvash-agent-runs.sqlite';

const INPUT_PREVIEW_LENGTH = 500;
const DEFAULT_LIST_LIMIT = 50;
const MAX_LIST_LIMIT = 1000;

const SCHEMA = `
CREATE TABLE IF NOT EXISTS runs (
  run_id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  profile_id TEXT,
  model TEXT,
  input_preview TEXT,
  started_at INTEGER NOT NULL,
  ended_at INTEGER,
  status TEXT NOT NULL,
  error TEXT,
  prompt_tokens INTEGER NOT NULL DEFAULT 0,
  completion_tokens INTEGER NOT NULL DEFAULT 0,
  last_total_tokens INTEGER NOT NULL DEFAULT 0,
  usage_events INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS idx_runs_started_at ON runs (started_at DESC);
CREATE INDEX IF NOT EXISTS idx_runs_session ON runs (session_id);

CREATE TABLE IF NOT EXISTS usage_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  run_id TEXT NOT NULL,
  at INTEGER NOT NULL,
  model TEXT,
  prompt_tokens INTEGER NOT NULL DEFAULT 0,
  completion_tokens INTEGER NOT NULL DEFAULT 0,
  total_tokens INTEGER,
  FOREIGN KEY (run_id) REFERENCES runs(run_id)
);
CREATE INDEX IF NOT EXISTS idx_usage_run ON usage_events (run_id);
`;

const RUN_COLUMNS = `
  run_id AS runId, session_id AS sessionId, profile_id AS profileId, model, input_preview AS inputPreview,
  started_at AS startedAt, ended_at AS endedAt, status, error, prompt_tokens AS promptTokens,
  completion_tokens AS completionTokens, last_total_tokens AS lastTotalTokens, usage_events AS usageEvents`;

export interface AgentRunStart {
  runId: string;
  sessionId: string;
  profileId?: string;
  model?: string;
  inputPreview?: string;
  /** Milliseconds since the epoch; now by default. */
  startedAt?: number;
}

export interface AgentRunUsage {
  model?: string;
  promptTokens?: number;
  completionTokens?: number;
  totalTokens?: number;
}

/**
 * The durable record of every agent run and of what its model calls cost. Only opening can fail: a run never stops
 * because its bookkeeping does.
 */
export class AgentRunLedger {
  readonly #database: SqliteDatabase;

  constructor({ filePath }: { filePath: string }) {
    this.#database = openRequiredDatabase('run ledger', filePath, (database) => {
      database.pragma('journal_mode = WAL');
      database.pragma('synchronous = NORMAL');
      database.pragma('secure_delete = ON');
      database.exec(SCHEMA);
    });
  }

  /** Opens a run, with its request as a person reads it; a run id that is known already keeps its record. */
  startRun(run: AgentRunStart): void {
    log.attempt('startRun', undefined, () => {
      this.#database
        .prepare(
          `INSERT INTO runs (run_id, session_id, profile_id, model, input_preview, started_at, status)
           VALUES (?, ?, ?, ?, ?, ?, 'running') ON CONFLICT (run_id) DO NOTHING`,
        )
        .run(
          run.runId,
          run.sessionId,
          run.profileId ?? null,
          normalizeModelId(run.model),
          renderMentionText(run.inputPreview ?? '').slice(0, INPUT_PREVIEW_LENGTH) || null,
          run.startedAt ?? Date.now(),
        );
    });
  }

  /** Adds the tokens of one model call to its run. */
  recordUsage(runId: string, usage: AgentRunUsage): void {
    log.attempt('recordUsage', undefined, () => {
      const prompt = countTokens(usage.promptTokens);
      const completion = countTokens(usage.completionTokens);
      const total = Number.isFinite(usage.totalTokens) ? Math.floor(usage.totalTokens!) : null;
      const model = normalizeModelId(usage.model);
      this.#database.transaction(() => {
        this.#database
          .prepare(
            `INSERT INTO usage_events (run_id, at, model, prompt_tokens, completion_tokens, total_tokens)
             VALUES (?, ?, ?, ?, ?, ?)`,
          )
          .run(runId, Date.now(), model, prompt, completion, total);
        this.#database
          .prepare(
            `UPDATE runs SET
               prompt_tokens = prompt_tokens + ?,
               completion_tokens = completion_tokens + ?,
               last_total_tokens = COALESCE(?, last_total_tokens),
               usage_events = usage_events + 1,
               model = COALESCE(?, model)
             WHERE run_id = ?`,
          )
          .run(prompt, completion, total, model, runId);
      });
    });
  }

  /** Closes a run that is still running; an ended one keeps its end. */
  finishRun(runId: string, status: Exclude<AgentRunStatus, 'running'>, error?: string): void {
    log.attempt('finishRun', undefined, () => {
      this.#database
        .prepare(
          `UPDATE runs SET status = ?, ended_at = ?, error = ? WHERE run_id = ? AND status = 'running'`,
        )
        .run(status, Date.now(), error ?? null, runId);
    });
  }

  /** Changes what the session's runs recall of their requests; the files keep nothing of the earlier wording. */
  rewritePreviews(sessionId: string, rewrite: (preview: string) => string): void {
    log.attempt('rewritePreviews', undefined, () => {
      const update = this.#database.prepare('UPDATE runs SET input_preview = ? WHERE run_id = ?');
      const runs = this.#database
        .prepare<{ runId: string; preview: string }>(
          'SELECT run_id AS runId, input_preview AS preview FROM runs WHERE session_id = ? AND input_preview NOT NULL',
        )
        .all(sessionId);
      for (const { runId, preview } of runs) {
        const rewritten = rewrite(preview);
        if (rewritten !== preview) update.run(rewritten, runId);
      }
    });
    this.dropOldVersions();
  }

  /**
   * Keeps what the session's runs have cost, and nothing of what was asked after a moment once the old versions are
   * dropped.
   */
  forgetRequests(sessionId: string, afterMs = 0): void {
    log.attempt('forgetRequests', undefined, () => {
      this.#database
        .prepare('UPDATE runs SET input_preview = NULL WHERE session_id = ? AND started_at > ?')
        .run(sessionId, afterMs);
    });
  }

  dropOldVersions(): void {
    log.attempt('dropOldVersions', undefined, () => this.#database.dropOldVersions());
  }

  /** The newest start first. */
  listRuns({
    sessionId,
    status,
    limit = DEFAULT_LIST_LIMIT,
    offset = 0,
  }: AgentRunFilter = {}): AgentRunRecord[] {
    return log.attempt('listRuns', [], () => {
      const conditions: string[] = [];
      const values: string[] = [];
      if (sessionId) {
        conditions.push('session_id = ?');
        values.push(sessionId);
      }
      if (status) {
        conditions.push('status = ?');
        values.push(status);
      }
      const where = conditions.length > 0 ? `WHERE ${conditions.join(' AND ')}` : '';
      return this.#database
        .prepare<AgentRunRecord>(
          `SELECT ${RUN_COLUMNS} FROM runs ${where} ORDER BY started_at DESC LIMIT ? OFFSET ?`,
        )
        .all(...values, Math.min(MAX_LIST_LIMIT, Math.max(1, Math.floor(limit))), offset)
        .map(withoutNulls);
    });
  }

  getRun(runId: string): { run: AgentRunRecord; usage: AgentRunUsageEvent[] } | undefined {
    return log.attempt('getRun', undefined, () => {
      const run = this.#database
        .prepare<AgentRunRecord>(`SELECT ${RUN_COLUMNS} FROM runs WHERE run_id = ?`)
        .get(runId);
      if (!run) return undefined;
      const usage = this.#database
        .prepare<AgentRunUsageEvent>(
          `SELECT id, run_id AS runId, at, model, prompt_tokens AS promptTokens,
             completion_tokens AS completionTokens, total_tokens AS totalTokens
           FROM usage_events WHERE run_id = ? ORDER BY at, id`,
        )
        .all(runId);
      return { run: withoutNulls(run), usage: usage.map(withoutNulls) };
    });
  }

  /** Counts and token sums over the runs that started at `sinceMs` or later. */
  summarize({ sinceMs }: { sinceMs?: number } = {}): AgentRunSummary {
    return log.attempt('summarize', emptySummary(), () => {
      const since = typeof sinceMs === 'number' ? sinceMs : 0;
      const totals = this.#database
        .prepare<Omit<AgentRunSummary, 'byModel'>>(
          `SELECT COUNT(*) AS totalRuns,
             COUNT(*) FILTER (WHERE status = 'completed') AS completedRuns,
             COUNT(*) FILTER (WHERE status = 'failed') AS failedRuns,
             COUNT(*) FILTER (WHERE status = 'aborted') AS abortedRuns,
             COALESCE(SUM(prompt_tokens), 0) AS promptTokens,
             COALESCE(SUM(completion_tokens), 0) AS completionTokens
           FROM runs WHERE started_at >= ?`,
        )
        .get(since);
      const byModel = this.#database
        .prepare<AgentRunModelUsage>(
          `SELECT COALESCE(model, 'unknown') AS model, COUNT(*) AS runs,
             SUM(prompt_tokens) AS promptTokens, SUM(completion_tokens) AS completionTokens
           FROM runs WHERE started_at >= ?
           GROUP BY COALESCE(model, 'unknown')
           ORDER BY SUM(prompt_tokens + completion_tokens) DESC`,
        )
        .all(since);
      return { ...emptySummary(), ...totals, byModel: byModel.map((usage) => ({ ...usage })) };
    });
  }

  /** Closes what an earlier process left running; answers how many runs that were. */
  markStaleRunsAborted(staleBeforeMs: number): number {
    return log.attempt(
      'markStaleRunsAborted',
      0,
      () =>
        this.#database
          .prepare(
            `UPDATE runs SET status = 'aborted', ended_at = ?, error = 'process exited before run finished'
             WHERE status = 'running' AND started_at < ?`,
          )
          .run(Date.now(), staleBeforeMs).changes,
    );
  }

  close(): void {
    try {
      this.#database.close();
    } catch {
      // Closed already.
    }
  }
}

const PROMPT_FIELDS = ['prompt_tokens', 'input_tokens', 'promptTokens', 'inputTokens'];
const COMPLETION_FIELDS = ['completion_tokens', 'output_tokens', 'completionTokens', 'outputTokens'];

/** Reads the usage record of any provider; a zero in one field does not hide the count in another. */
export function extractUsageTokenBreakdown(usage: unknown): {
  promptTokens: number;
  completionTokens: number;
} {
  const fields = (typeof usage === 'object' && usage !== null ? usage : {}) as Record<string, unknown>;
  const firstCount = (names: string[]) => names.map((name) => countTokens(fields[name])).find(Boolean) ?? 0;
  return { promptTokens: firstCount(PROMPT_FIELDS), completionTokens: firstCount(COMPLETION_FIELDS) };
}

function countTokens(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;
}

function normalizeModelId(model: string | undefined): string | null {
  return model?.trim() || null;
}

function emptySummary(): AgentRunSummary {
  return {
    totalRuns: 0,
    completedRuns: 0,
    failedRuns: 0,
    abortedRuns: 0,
    promptTokens: 0,
    completionTokens: 0,
    byModel: [],
  };
}
