import { randomUUID } from 'node:crypto';
import { present } from '../../util/present.ts';
import type { RecordingOptions } from '../terminal/collaborators.ts';

const DEFAULT_EVENT_LIMIT = 100_000;
/** Events can be of any size, so their number alone would let a flood of output fill the memory. */
const DEFAULT_CHARACTER_LIMIT = 32 * 1024 * 1024;

const CAST_CODES = new Map([
  ['out', 'o'],
  ['in', 'i'],
  ['resize', 'r'],
]);

export interface RecordingEvent {
  /** Seconds since the start, to the millisecond. */
  t: number;
  /** "out", "in" or "resize"; any other is a marker. */
  kind: string;
  data: string;
}

export interface Recording {
  id: string;
  terminalId: string;
  title?: string;
  startedAt: number;
  endedAt?: number;
  width: number;
  height: number;
  events: RecordingEvent[];
}

export interface RecordingSummary extends Omit<Recording, 'width' | 'height' | 'events'> {
  events: number;
}

interface Entry {
  recording: Recording;
  characters: number;
  /** When the first event was refused, in the recording's time. */
  cutOffAt?: number;
}

export interface SessionRecorderOptions {
  eventLimit?: number;
  characterLimit?: number;
  now?: () => number;
}

/** Timed recordings of terminal output, in memory until they are deleted. */
export class SessionRecorder {
  readonly #entries = new Map<string, Entry>();
  readonly #eventLimit: number;
  readonly #characterLimit: number;
  readonly #now: () => number;

  constructor(options: SessionRecorderOptions = {}) {
    this.#eventLimit = options.eventLimit ?? DEFAULT_EVENT_LIMIT;
    this.#characterLimit = options.characterLimit ?? DEFAULT_CHARACTER_LIMIT;
    this.#now = options.now ?? Date.now;
  }

  /** Answers the new recording's id. */
  start(terminalId: string, { title, width = 80, height = 24 }: RecordingOptions = {}): string {
    const id = randomUUID();
    const recording = present({ id, terminalId, title, startedAt: this.#now(), width, height, events: [] });
    this.#entries.set(id, { recording, characters: 0 });
    return id;
  }

  record(id: string, kind: string, data: string, at = this.#now()): void {
    const entry = this.#requireRunning(id);
    const { events, startedAt } = entry.recording;
    const t = Math.round(Math.max(0, at - startedAt)) / 1000;
    if (events.length >= this.#eventLimit || entry.characters >= this.#characterLimit) {
      entry.cutOffAt ??= t;
      throw new Error(`recording ${id} hit event limit`);
    }
    entry.characters += data.length;
    events.push({ t, kind, data });
  }

  out(id: string, data: string, at?: number): void {
    this.record(id, 'out', data, at);
  }

  resize(id: string, cols: number, rows: number): void {
    this.record(id, 'resize', `${cols}x${rows}`);
  }

  stop(id: string): Recording {
    const { recording } = this.#requireRunning(id);
    recording.endedAt = this.#now();
    return recording;
  }

  get(id: string): Recording | undefined {
    return this.#entries.get(id)?.recording;
  }

  /** The oldest first. */
  list(): RecordingSummary[] {
    return [...this.#entries.values()]
      .map(({ recording: { id, terminalId, title, startedAt, endedAt, events } }) =>
        present({ id, terminalId, title, startedAt, endedAt, events: events.length }),
      )
      .sort((a, b) => a.startedAt - b.startedAt);
  }

  delete(id: string): boolean {
    return this.#entries.delete(id);
  }

  /** The events of a time window, timed from its start. */
  replay(id: string, window: { fromSec?: number; durationSec?: number } = {}): RecordingEvent[] {
    const from = Math.max(0, window.fromSec ?? 0);
    const until = from + Math.max(0, window.durationSec ?? Infinity);
    return this.#require(id)
      .recording.events.filter(({ t }) => from <= t && t < until)
      .map(({ t, data, kind }) => ({ t: Math.round((t - from) * 1000) / 1000, data, kind }));
  }

  /** The recording as an asciinema v2 cast; one that was full ends with a marker that says so. */
  exportCast(id: string): string {
    const { recording, cutOffAt } = this.#require(id);
    const { width, height, startedAt, title, events } = recording;
    const timestamp = Math.floor(startedAt / 1000);
    const header = { version: 2, width, height, timestamp, title: title || undefined };
    const rows = events.map(({ t, kind, data }) => [t, CAST_CODES.get(kind) ?? 'm', data]);
    if (cutOffAt !== undefined) rows.push([cutOffAt, 'm', 'The recording is full: what follows is missing.']);
    return [header, ...rows].map((line) => `${JSON.stringify(line)}\n`).join('');
  }

  #require(id: string) {
    const entry = this.#entries.get(id);
    if (!entry) throw new Error(`recording not found: ${id}`);
    return entry;
  }

  #requireRunning(id: string) {
    const entry = this.#require(id);
    if (entry.recording.endedAt !== undefined) throw new Error(`recording ${id} already stopped`);
    return entry;
  }
}
