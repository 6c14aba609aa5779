import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { RecordingOptions, SessionLogger, SessionRecorder } from '../collaborators.ts';
import type { TerminalEvents } from '../TerminalEvents.ts';
import type { TerminalSize } from '../tabs/terminalRuntimeConfig.ts';
import { SecretFilter } from './SecretFilter.ts';

interface WaitingChunk {
  record: Readonly<TerminalRecord>;
  recordingId: string | undefined;
  text: string;
}

/** Feeds recordings, session logs and data listeners, one turn of the event loop behind the output itself. */
export class OutputFeeds {
  logger: SessionLogger | null = null;
  recorder: SessionRecorder | null = null;
  /** Tab id to recording id. */
  readonly activeRecordings = new Map<string, string>();
  readonly #events: TerminalEvents;
  readonly #machineOf: (terminalId: string) => string | undefined;
  readonly #loggedTabs = new Set<string>();
  readonly #filtered = new Map<string, { record: Readonly<TerminalRecord>; filter: SecretFilter }>();
  #waiting: WaitingChunk[] = [];

  constructor(events: TerminalEvents, machineOf: (terminalId: string) => string | undefined) {
    this.#events = events;
    this.#machineOf = machineOf;
  }

  startRecording(terminalId: string, options: RecordingOptions): string {
    if (!this.recorder) throw new Error('session recorder is not wired');
    const recordingId = this.recorder.start(terminalId, options);
    this.activeRecordings.set(terminalId, recordingId);
    return recordingId;
  }

  stopRecording(terminalId: string): string | null {
    const recordingId = this.activeRecordings.get(terminalId);
    if (recordingId === undefined) return null;
    // What the tab has shown so far belongs to it.
    this.#flush(terminalId);
    this.activeRecordings.delete(terminalId);
    this.recorder?.stop(recordingId);
    return recordingId;
  }

  /** Without the new size, a recording's player would wrap all later lines at the old one. */
  resize(terminalId: string, { cols, rows }: TerminalSize): void {
    const recordingId = this.activeRecordings.get(terminalId);
    if (recordingId === undefined) return;
    this.#deliver();
    ignoringFailure(() => this.recorder?.resize(recordingId, cols, rows));
  }

  /** Masks the secrets in all that is recorded or logged of the tab. */
  hideSecrets(record: Readonly<TerminalRecord>, secrets: readonly string[]): void {
    if (secrets.length > 0) this.#filtered.set(record.id, { record, filter: new SecretFilter(secrets) });
  }

  forgetSecrets(terminalId: string): void {
    this.#filtered.delete(terminalId);
  }

  add(record: Readonly<TerminalRecord>, text: string): void {
    this.#enqueue(record, this.#filtered.get(record.id)?.filter.take(text) ?? text);
  }

  #flush(terminalId: string): void {
    const filtered = this.#filtered.get(terminalId);
    if (filtered) this.#enqueue(filtered.record, filtered.filter.rest());
    this.#deliver();
  }

  #enqueue(record: Readonly<TerminalRecord>, text: string): void {
    const recordingId = this.activeRecordings.get(record.id);
    if (!recordingId && !this.logger && this.#events.data.size === 0) return;
    if (this.#waiting.push({ record, recordingId, text }) === 1) setImmediate(() => this.#deliver());
  }

  #deliver(): void {
    const waiting = this.#waiting;
    this.#waiting = [];
    const logs = new Map<Readonly<TerminalRecord>, string>();
    for (const { record, recordingId, text } of waiting) {
      // A chunk of nothing but markers is news for the listeners only.
      if (!text) continue;
      if (recordingId) ignoringFailure(() => this.recorder?.out(recordingId, text));
      logs.set(record, (logs.get(record) ?? '') + text);
    }
    for (const [record, text] of logs) ignoringFailure(() => this.#log(record, text));
    for (const { record } of waiting) this.#events.data.notify(record.id);
  }

  #log(record: Readonly<TerminalRecord>, text: string): void {
    if (!this.logger) return;
    if (!this.#loggedTabs.has(record.id)) {
      const machine = this.#machineOf(record.id);
      this.logger.start(record.id, { title: record.title || record.id, type: record.type, machine });
      this.#loggedTabs.add(record.id);
    }
    this.logger.write(record.id, text);
  }

  /** Ends the tab's session log after the output that is still on its way to it. */
  endLog(terminalId: string): void {
    this.#flush(terminalId);
    if (this.#loggedTabs.delete(terminalId)) ignoringFailure(() => this.logger?.stop(terminalId));
  }
}

/** A recording that is full or a disk that is must not stop the tab. */
function ignoringFailure(feed: () => void): void {
  try {
    feed();
  } catch {}
}
