import { readFileSync } from 'node:fs';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { OWNER_ONLY } from '../../util/disk/OWNER_ONLY.ts';
import { replaceFileSync } from '../../util/disk/replaceFile.ts';

export interface SessionLogRecord {
  /** The tab's id, with a number behind it when a tab of another machine has had that id before. */
  sessionId: string;
  title: string;
  type: string;
  machine?: string;
  /** ISO time of the first span of this id. */
  startedAt: string;
  /** ISO time of the latest stop. */
  endedAt?: string;
  /** Of the latest span only. */
  bytes: number;
}

/** A map, since a tab may be called "__proto__". */
export type SessionLogIndex = Map<string, SessionLogRecord>;

/** An index that is missing or damaged reads as empty. */
export function readIndex(path: string): SessionLogIndex {
  try {
    const entries = Object.entries(asRecord(JSON.parse(readFileSync(path, 'utf8'))));
    return new Map(entries.filter((entry): entry is [string, SessionLogRecord] => isPlainObject(entry[1])));
  } catch {
    return new Map();
  }
}

export function writeIndex(path: string, index: SessionLogIndex): void {
  replaceFileSync(path, JSON.stringify(Object.fromEntries(index), null, 2), { mode: OWNER_ONLY });
}
