import { logger } from '@tovrel/shared/util/logger.ts';
import { openSqliteDatabase, type SqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { withoutNulls } from '../../util/withoutNulls.ts';
import type { EstateFact, EstateFactInput, SessionGoal, StoredLesson } from './learnedRecords.ts';
import type { Lesson } from './lessonExtractors.ts';
import { renderPromptBlock } from './renderPromptBlock.ts';

const log = logger('CompoundingStore');

export const COMPOUNDING_DB_FILE = 'korvash-compounding.sqlite';

/** How long a rendered prompt block serves runs that start in quick succession. */
const PROMPT_CACHE_MS = 2000;

const DEFAULT_LESSON_LIMIT = 50;
const PROMPT_LESSONS = 20;
const DEFAULT_PROMPT_CHARS = 4000;

const SCHEMA = `
CREATE TABLE IF NOT EXISTS lessons (
  fingerprint TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  body TEXT NOT NULL,
  never_do TEXT NOT NULL,
  instead TEXT NOT NULL,
  tags TEXT NOT NULL DEFAULT '',
  extractor TEXT NOT NULL,
  occurrences INTEGER NOT NULL DEFAULT 1,
  first_seen_at INTEGER NOT NULL,
  last_seen_at INTEGER NOT NULL,
  last_run_id TEXT
);

CREATE TABLE IF NOT EXISTS estate_facts (
  identity TEXT PRIMARY KEY,
  host TEXT,
  role TEXT,
  domain TEXT,
  transport TEXT,
  auth TEXT,
  facts_json TEXT NOT NULL DEFAULT '{}',
  last_seen_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS goals (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  text TEXT NOT NULL,
  status TEXT NOT NULL,
  blocked_by TEXT,
  next_probe TEXT,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_goals_session ON goals (session_id);

CREATE TABLE IF NOT EXISTS probes (
  session_id TEXT NOT NULL,
  tag TEXT NOT NULL,
  hypothesis TEXT NOT NULL,
  command TEXT NOT NULL,
  ok INTEGER NOT NULL,
  at INTEGER NOT NULL,
  PRIMARY KEY (session_id, tag)
);
`;

const LESSON_COLUMNS = `
  fingerprint, title, body, never_do AS neverDo, instead, tags, extractor, occurrences,
  first_seen_at AS firstSeenAt, last_seen_at AS lastSeenAt, last_run_id AS lastRunId`;

/**
 * What the runs of this installation have taught: lessons, facts about machines, and the goals and probes of each chat
 * session. Only opening can fail: no run stops because its memory does.
 */
export class CompoundingStore {
  readonly #database: SqliteDatabase;
  #rendered: { text: string; at: number } | undefined;

  constructor({ filePath }: { filePath: string }) {
    this.#database = openSqliteDatabase(filePath);
    this.#database.pragma('journal_mode = WAL');
    // Every start notes each saved machine; a wait for the disk at each of them would hold it up.
    this.#database.pragma('synchronous = NORMAL');
    this.#database.pragma('secure_delete = ON');
    this.#database.exec(SCHEMA);
  }

  /** Stores each lesson, or counts it once more; answers them as they stand now. */
  recordLessons(lessons: readonly Lesson[], runId?: string): StoredLesson[] {
    const stored: StoredLesson[] = [];
    return this.#write('recordLessons', stored, (now) => {
      const upsert = this.#database.prepare<StoredLesson>(
        `INSERT INTO lessons (fingerprint, title, body, never_do, instead, tags, extractor,
           first_seen_at, last_seen_at, last_run_id)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (fingerprint) DO UPDATE SET
           title = excluded.title, body = excluded.body, never_do = excluded.never_do,
           instead = excluded.instead, occurrences = occurrences + 1,
           last_seen_at = excluded.last_seen_at, last_run_id = excluded.last_run_id
         RETURNING ${LESSON_COLUMNS}`,
      );
      for (const { fingerprint, title, body, neverDo, instead, tags, extractor } of lessons) {
        const text = [fingerprint, title, body, neverDo, instead, tags.join(), extractor];
        stored.push(...upsert.all(...text, now, now, runId ?? null).map(withoutNulls));
      }
      return stored;
    });
  }

  /** The lessons that were taught last, newest first. */
  listLessons(limit = DEFAULT_LESSON_LIMIT): StoredLesson[] {
    return this.#read('listLessons', [], () => this.#selectLessons(limit));
  }

  /** Stores what is known about a machine; what is not given keeps its value, and given facts replace all earlier. */
  upsertEstateFact(input: EstateFactInput): boolean {
    return this.#store('upsertEstateFact', (now) => {
      const { identity, host, role, domain, transport, auth, facts = {} } = input;
      this.#database
        .prepare(
          `INSERT INTO estate_facts (identity, host, role, domain, transport, auth, facts_json, last_seen_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)
           ON CONFLICT (identity) DO UPDATE SET
             host = COALESCE(excluded.host, host), role = COALESCE(excluded.role, role),
             domain = COALESCE(excluded.domain, domain), transport = COALESCE(excluded.transport, transport),
             auth = COALESCE(excluded.auth, auth), last_seen_at = excluded.last_seen_at,
             facts_json = CASE excluded.facts_json WHEN '{}' THEN facts_json ELSE excluded.facts_json END`,
        )
        .run(
          identity,
          host ?? null,
          role ?? null,
          domain ?? null,
          transport ?? null,
          auth ?? null,
          JSON.stringify(facts),
          now,
        );
    });
  }

  /** Every known machine, the one seen last first. */
  listEstateFacts(): EstateFact[] {
    return this.#read('listEstateFacts', [], () => this.#selectEstateFacts());
  }

  /** Stores a goal as given; it stays with the session that made it. */
  upsertGoal(goal: Omit<SessionGoal, 'updatedAt'>): boolean {
    return this.#store('upsertGoal', (now) => {
      const { id, sessionId, text, status, blockedBy = null, nextProbe = null } = goal;
      this.#database
        .prepare(
          `INSERT INTO goals (id, session_id, text, status, blocked_by, next_probe, updated_at)
           VALUES (?, ?, ?, ?, ?, ?, ?)
           ON CONFLICT (id) DO UPDATE SET
             text = excluded.text, status = excluded.status, blocked_by = excluded.blocked_by,
             next_probe = excluded.next_probe, updated_at = excluded.updated_at`,
        )
        .run(id, sessionId, text, status, blockedBy, nextProbe, now);
    });
  }

  /** The text of a goal, whichever session made it. */
  goalText(id: string): string | undefined {
    return this.#read(
      'goalText',
      undefined,
      () => this.#database.prepare<{ text: string }>('SELECT text FROM goals WHERE id = ?').get(id)?.text,
    );
  }

  /** The goals of a chat session, the one changed last first. */
  listGoals(sessionId: string): SessionGoal[] {
    return this.#read('listGoals', [], () =>
      this.#database
        .prepare<SessionGoal>(
          `SELECT id, session_id AS sessionId, text, status, blocked_by AS blockedBy, next_probe AS nextProbe,
             updated_at AS updatedAt
           FROM goals WHERE session_id = ? ORDER BY updated_at DESC`,
        )
        .all(sessionId)
        .map(withoutNulls),
    );
  }

  /** Notes that a chat session has tried something out before a risky change; the newest probe of a tag counts. */
  recordProbe(sessionId: string, tag: string, hypothesis: string, command: string, ok: boolean): boolean {
    return this.#store('recordProbe', (now) => {
      this.#database
        .prepare(
          `INSERT INTO probes (session_id, tag, hypothesis, command, ok, at) VALUES (?, ?, ?, ?, ?, ?)
           ON CONFLICT (session_id, tag) DO UPDATE SET
             hypothesis = excluded.hypothesis, command = excluded.command, ok = excluded.ok, at = excluded.at`,
        )
        .run(sessionId, tag, hypothesis, command, Number(ok), now);
    });
  }

  hasProbe(sessionId: string, tag: string): boolean {
    return this.#read('hasProbe', false, () => {
      const probe = this.#database.prepare('SELECT 1 FROM probes WHERE session_id = ? AND tag = ?');
      return probe.get(sessionId, tag) !== undefined;
    });
  }

  /** Forgets the goals and probes of a session, whose words they hold, once the old versions are dropped. */
  forgetSession(sessionId: string): void {
    this.#store('forgetSession', () => {
      for (const table of ['goals', 'probes'])
        this.#database.prepare(`DELETE FROM ${table} WHERE session_id = ?`).run(sessionId);
    });
  }

  dropOldVersions(): void {
    log.attempt('dropOldVersions', undefined, () => this.#database.dropOldVersions());
  }

  /** What every system prompt says of the machines and of earlier failures; empty when the store cannot be read. */
  promptBlock(maxChars = DEFAULT_PROMPT_CHARS): string {
    try {
      const text = this.#renderPrompt();
      // Half a character at the cut would make the whole model request invalid for some providers.
      return text.length > maxChars ? `${text.slice(0, maxChars).toWellFormed()}\n…` : text;
    } catch {
      // The run starts without this knowledge; the store's other operations log what is wrong.
      return '';
    }
  }

  close(): void {
    try {
      this.#database.close();
    } catch {
      // Closed already.
    }
  }

  #renderPrompt(): string {
    const now = Date.now();
    if (!this.#rendered || now - this.#rendered.at >= PROMPT_CACHE_MS) {
      const text = renderPromptBlock(this.#selectEstateFacts(), this.#selectLessons(PROMPT_LESSONS));
      this.#rendered = { text, at: now };
    }
    return this.#rendered.text;
  }

  #selectLessons(limit: number): StoredLesson[] {
    return this.#database
      .prepare<StoredLesson>(`SELECT ${LESSON_COLUMNS} FROM lessons ORDER BY last_seen_at DESC LIMIT ?`)
      .all(limit)
      .map(withoutNulls);
  }

  #selectEstateFacts(): EstateFact[] {
    return this.#database
      .prepare<EstateFact>(
        `SELECT identity, host, role, domain, transport, auth, facts_json AS factsJson, last_seen_at AS lastSeenAt
         FROM estate_facts ORDER BY last_seen_at DESC`,
      )
      .all()
      .map(withoutNulls);
  }

  #read<Result>(operation: string, fallback: Result, work: () => Result): Result {
    return log.attempt(operation, fallback, work);
  }

  /** Answers whether it was written. */
  #store(operation: string, work: (now: number) => void): boolean {
    return this.#write(operation, false, (now) => {
      work(now);
      return true;
    });
  }

  #write<Result>(operation: string, fallback: Result, work: (now: number) => Result): Result {
    this.#rendered = undefined;
    return log.attempt(operation, fallback, () => work(Date.now()));
  }
}
