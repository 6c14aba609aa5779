import { asString } from '@tovrel/shared/util/looseJson.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../util/present.ts';

const MESSAGE_LINES = 4;

const FIELD_PATTERNS = {
  ip: /\b(\d{1,3}(?:\.\d{1,3}){3})\b/,
  port: /[Pp]ort[:\s]+(\d{1,5})/,
  path: /([A-Za-z]:\\[^\s"',;]+)/,
  key: /(HK(?:LM|CU|CR|U)\\[^\s"',;]+)/i,
  processName: /[Pp]rocess(?:Name)?[:\s]+([\w.-]+\.exe)/,
  pid: /[Pp]rocess\s*[Ii]d[:\s]+(\d+)/,
};

export type EventFields = Partial<Record<keyof typeof FIELD_PATTERNS, string>>;

export interface WinEvent {
  /** As PowerShell wrote it. */
  at?: unknown;
  provider?: string;
  message: string;
  fields: EventFields;
}

export interface CounterSample {
  path: string;
  value: number;
}

/** The events of `Get-WinEvent`'s JSON; output that is no JSON is read as text. */
export function parseWinEventJson(output: string): WinEvent[] {
  const records = readRecords(output);
  if (!records) return parseWinEventText(output);
  return records.flatMap(({ TimeCreated, ProviderName, Message }) => {
    const message = asString(Message)?.trim();
    if (!message) return [];
    return present({
      at: TimeCreated,
      provider: asString(ProviderName),
      message,
      fields: extractFields(message),
    });
  });
}

/** One event for each block of lines. */
export function parseWinEventText(output: string): WinEvent[] {
  return output
    .split(/\r?\n\r?\n/)
    .map((block) => block.trim())
    .filter((block) => block !== '')
    .map((block) => ({
      message: block.split(/\r?\n/, MESSAGE_LINES).join(' '),
      fields: extractFields(block),
    }));
}

export function parseCounterJson(output: string): CounterSample[] {
  return (readRecords(output) ?? []).flatMap(({ Path, CookedValue }) => {
    const path = asString(Path);
    const value =
      typeof CookedValue === 'number' ? CookedValue : Number.parseFloat(asString(CookedValue) ?? '');
    return path && Number.isFinite(value) ? { path, value } : [];
  });
}

/** The largest first. */
export function topCounters(points: readonly CounterSample[], n = 5): CounterSample[] {
  return points.toSorted((a, b) => b.value - a.value).slice(0, n);
}

/** What matters for triage, each as the message first names it. */
export function extractFields(message: string): EventFields {
  const found = Object.entries(FIELD_PATTERNS).map(([field, pattern]) => [field, pattern.exec(message)?.[1]]);
  return present<EventFields>(Object.fromEntries(found));
}

/** Nothing when the output is no JSON. PowerShell writes a list of one as that one record. */
function readRecords(output: string): PlainObject[] | undefined {
  try {
    return [JSON.parse(output.trim())].flat().filter(isPlainObject);
  } catch {
    return undefined;
  }
}
