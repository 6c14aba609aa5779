import {
  appendFileSync,
  chmodSync,
  closeSync,
  createReadStream,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
} from 'node:fs';
import { join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { OWNER_ONLY } from '../../util/disk/OWNER_ONLY.ts';
import { type LineMatch, searchLogFiles } from './logSearch.ts';
import { readIndex, type SessionLogIndex, type SessionLogRecord, writeIndex } from './SessionLogIndex.ts';
import { stripAnsi } from './stripAnsi.ts';

const log = logger('SessionLogService');

const DEFAULT_MAX_MATCHES = 50;
/** Plain text takes time linear in the logs; a pattern may take any. */
const PATTERN_TIME_LIMIT_MS = 15_000;

export interface LogSearchOptions {
  sessionId?: string;
  /** A part of the tab's title. */
  host?: string;
  /** Bounds of the time at which a session started; one that does not parse filters nothing. */
  since?: string;
  until?: string;
  regex?: boolean;
  caseSensitive?: boolean;
  maxMatches?: number;
  contextLines?: number;
  signal?: AbortSignal;
}

export type LogMatch = LineMatch & Omit<SessionLogRecord, 'endedAt' | 'bytes'>;

export interface LogSearchResult {
  query: string;
  matches: LogMatch[];
  sessionsSearched: number;
  totalMatches: number;
  /** The time limit or the signal ended the search; there may be more. */
  isCutOff: boolean;
}

/** From a tab's first output to its end. */
interface Span {
  tabId: string;
  record: SessionLogRecord;
  /** Absent while it cannot be opened. */
  file?: number;
  /** How much output could not be written since the file has failed; absent while all is well. */
  missingBytes?: number;
}

/** Keeps each tab's output in a file of its own, with an index of the tabs. */
export class SessionLogService {
  static readonly stripAnsi = stripAnsi;
  readonly #logDir: string;
  readonly #indexPath: string;
  readonly #patternTimeLimitMs: number;
  readonly #spans = new Map<string, Span>();
  /** Ended, but not in the index yet, which a full disk keeps from being written. */
  #unlisted: SessionLogRecord[] = [];

  constructor({
    logDir,
    patternTimeLimitMs = PATTERN_TIME_LIMIT_MS,
  }: { logDir: string; patternTimeLimitMs?: number }) {
    this.#logDir = logDir;
    this.#indexPath = join(logDir, 'index.json');
    this.#patternTimeLimitMs = patternTimeLimitMs;
    mkdirSync(logDir, { recursive: true });
    log.attempt('protecting the folder', undefined, () => chmodSync(logDir, 0o700));
    log.attempt('ending the logs of a host that was killed', undefined, () => this.#endCutOffLogs());
  }

  start(tabId: string, meta: { title: string; type: string; machine?: string }): void {
    if (!isFileName(tabId) || this.#spans.has(tabId)) return;
    const index = readIndex(this.#indexPath);
    const sessionId = chooseLog(index, tabId, meta.machine);
    const record = { sessionId, ...meta, startedAt: new Date().toISOString(), bytes: 0 };
    const span: Span = { tabId, record };
    this.#spans.set(tabId, span);
    this.#append(span, '');
    if (index.has(sessionId)) return;
    // A host that is killed never comes to `stop`, and its last hours are those that people look for.
    log.attempt('listing a log', undefined, () => writeIndex(this.#indexPath, index.set(sessionId, record)));
  }

  write(tabId: string, data: string): void {
    const span = this.#spans.get(tabId);
    if (span) this.#append(span, data);
  }

  stop(tabId: string): void {
    const span = this.#spans.get(tabId);
    if (span) this.#finish([span]);
  }

  /** For the end of the host. */
  stopAll(): void {
    if (this.#spans.size > 0 || this.#unlisted.length > 0) this.#finish([...this.#spans.values()]);
  }

  /** Every tab whose logging has stopped at least once, the newest first. */
  list(): SessionLogRecord[] {
    const startOf = ({ startedAt }: SessionLogRecord) => Date.parse(startedAt) || 0;
    return [...readIndex(this.#indexPath).values()]
      .filter(({ sessionId, endedAt }) => endedAt !== undefined || !this.#findSpan(sessionId))
      .sort((a, b) => startOf(b) - startOf(a));
  }

  /** The whole log, empty when there is none; `readEnds` bears any size. */
  read(sessionId: string): string {
    try {
      return isFileName(sessionId) ? readFileSync(this.#pathOf(sessionId), 'utf8') : '';
    } catch {
      return '';
    }
  }

  /** A log's first `chars` characters, the last `chars` of those after them, and the length of it all. */
  async readEnds(sessionId: string, chars: number): Promise<{ head: string; tail: string; length: number }> {
    const ends = { head: '', tail: '', length: 0 };
    if (!isFileName(sessionId)) return ends;
    try {
      for await (const piece of createReadStream(this.#pathOf(sessionId), 'utf8') as AsyncIterable<string>) {
        const room = chars - ends.head.length;
        ends.head += piece.slice(0, room);
        ends.tail = (ends.tail + piece.slice(room).slice(-chars)).slice(-chars);
        ends.length += piece.length;
      }
    } catch {
      // A log that cannot be opened reads as empty.
    }
    return ends;
  }

  /** Lines are tested as they were logged, and shown without their escape sequences. */
  async search(query: string, options: LogSearchOptions = {}): Promise<LogSearchResult> {
    const {
      regex = false,
      caseSensitive = false,
      maxMatches = DEFAULT_MAX_MATCHES,
      contextLines = 0,
      signal,
    } = options;
    const records = query.trim() ? this.list().filter((record) => isWanted(record, options)) : [];
    const job = {
      paths: records.map(({ sessionId }) => this.#pathOf(sessionId)),
      query,
      regex,
      caseSensitive,
      maxMatches: Math.max(1, maxMatches),
      contextLines: Math.max(0, Math.trunc(contextLines) || 0),
    };
    const stops = [signal, regex && AbortSignal.timeout(this.#patternTimeLimitMs)].filter((stop) => !!stop);
    const { files, isCutOff } = await searchLogFiles(job, AbortSignal.any(stops));
    const matches = records.flatMap(({ sessionId, title, type, startedAt }, index) =>
      (files[index] ?? []).map((match) => ({ sessionId, title, type, startedAt, ...match })),
    );
    return { query, matches, sessionsSearched: files.length, totalMatches: matches.length, isCutOff };
  }

  delete(sessionId: string): void {
    if (!isFileName(sessionId)) return;
    const span = this.#findSpan(sessionId);
    if (span) this.#finish([span]);
    this.#unlisted = this.#unlisted.filter((record) => record.sessionId !== sessionId);
    rmSync(this.#pathOf(sessionId), { force: true });
    const index = readIndex(this.#indexPath);
    index.delete(sessionId);
    writeIndex(this.#indexPath, index);
  }

  /** Where output is missing, as after a full disk, the log says so and goes on. */
  #append(span: Span, data: string): void {
    const { record, missingBytes } = span;
    const text = missingBytes ? `\r\n[${missingBytes} bytes could not be logged]\r\n${data}` : data;
    try {
      span.file ??= openSync(this.#pathOf(record.sessionId), 'a', OWNER_ONLY);
      appendFileSync(span.file, text);
      record.bytes += Buffer.byteLength(text);
      span.missingBytes = undefined;
    } catch (error) {
      if (missingBytes === undefined) {
        log.warn(`The log of ${record.sessionId} cannot be written: ${messageOf(error)}`);
      }
      closeFile(span);
      span.missingBytes = (missingBytes ?? 0) + Buffer.byteLength(data);
    }
  }

  #endCutOffLogs(): void {
    const index = readIndex(this.#indexPath);
    const cutOff = [...index.values()].filter((record) => !record.endedAt && isFileName(record.sessionId));
    if (cutOff.length === 0) return;
    for (const record of cutOff) {
      const file = statSync(this.#pathOf(record.sessionId), { throwIfNoEntry: false });
      if (file) Object.assign(record, { endedAt: file.mtime.toISOString(), bytes: file.size });
    }
    writeIndex(this.#indexPath, index);
  }

  #finish(spans: Span[]): void {
    const endedAt = new Date().toISOString();
    for (const span of spans) {
      this.#spans.delete(span.tabId);
      closeFile(span);
      this.#unlisted.push({ ...span.record, endedAt });
    }
    const index = readIndex(this.#indexPath);
    for (const record of this.#unlisted) {
      const earlier = index.get(record.sessionId);
      const startedAt = earlier?.startedAt ?? record.startedAt;
      index.set(record.sessionId, { ...earlier, ...record, startedAt });
    }
    writeIndex(this.#indexPath, index);
    this.#unlisted = [];
  }

  #findSpan(sessionId: string): Span | undefined {
    return [...this.#spans.values()].find(({ record }) => record.sessionId === sessionId);
  }

  #pathOf(sessionId: string): string {
    return join(this.#logDir, `${sessionId}.log`);
  }
}

/** The ids of closed tabs are given again, and what two machines have printed must not become one log. */
function chooseLog(index: SessionLogIndex, tabId: string, machine: string | undefined): string {
  for (let sessionId = tabId, number = 2; ; sessionId = `${tabId}.${number++}`) {
    const known = index.get(sessionId)?.machine;
    if (!known || !machine || known === machine) return sessionId;
  }
}

function isFileName(sessionId: unknown): boolean {
  return typeof sessionId === 'string' && !/^\.{0,2}$|[/\\]/.test(sessionId);
}

function isWanted(
  record: SessionLogRecord,
  { sessionId, host, since = '', until = '' }: LogSearchOptions,
): boolean {
  if (!isFileName(record.sessionId) || (sessionId && record.sessionId !== sessionId)) return false;
  if (host && !String(record.title).toLowerCase().includes(host.toLowerCase())) return false;
  // A time that does not parse lies neither before nor after any other.
  const startedAt = Date.parse(record.startedAt);
  return !(startedAt < Date.parse(since) || startedAt > Date.parse(until));
}

function closeFile(span: Span): void {
  const { file } = span;
  span.file = undefined;
  if (file !== undefined) log.attempt('closing a log', undefined, () => closeSync(file));
}
