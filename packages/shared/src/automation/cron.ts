import { DAY_MS, HOUR_MS, MINUTE_MS } from '../util/durations.ts';
import { messageOf } from '../util/messageOf.ts';

const SEARCH_SPAN_MS = 366 * DAY_MS;
const DAY_MINUTES = 1440;

/** No field has values beyond this, so a range is not spelled out further. */
const HIGHEST_ENUMERATED = 1000;
const MAX_REMEMBERED_EXPRESSIONS = 2000;

type Values = readonly number[];

/** The distinct values of each field; Sunday is 0. */
export type ParsedCron = readonly [
  minutes: Values,
  hours: Values,
  days: Values,
  months: Values,
  weekdays: Values,
];

export interface ZonedDateParts {
  minute: number;
  hour: number;
  day: number;
  month: number;
  /** Sunday is 0. */
  weekday: number;
}

const parsedExpressions = new Map<string, ParsedCron>();

/** Reads the five fields of an expression; fails for one that is malformed. */
export function parseCron(expr: string): ParsedCron {
  const known = parsedExpressions.get(expr);
  if (known) return known;
  const fields = expr.trim().split(/\s+/);
  if (fields.length !== 5) throw new Error(`Invalid cron expression "${expr}": expected 5 fields`);
  const parsed: ParsedCron = [
    parseField(fields[0]!, 0, 59),
    parseField(fields[1]!, 0, 23),
    parseField(fields[2]!, 1, 31),
    parseField(fields[3]!, 1, 12),
    [...new Set(parseField(fields[4]!, 0, 7).map((day) => (day === 7 ? 0 : day)))],
  ];
  if (parsedExpressions.size >= MAX_REMEMBERED_EXPRESSIONS) parsedExpressions.clear();
  parsedExpressions.set(expr, parsed);
  return parsed;
}

function parseField(field: string, min: number, max: number): number[] {
  const values = new Set<number>();
  for (const part of field.split(',')) {
    const stepped = /^(.*)\/(\d+)$/.exec(part);
    const step = stepped ? Number(stepped[2]) : 1;
    const [from, to] = parseRange(stepped ? stepped[1] || '*' : part, min, max);
    if (!(from <= to) || step === 0) throw new Error(`invalid field "${field}"`);
    values.add(from);
    if (from === to) continue;
    for (let value = from; value <= Math.min(to, HIGHEST_ENUMERATED); value += step) values.add(value);
  }
  return [...values];
}

function parseRange(range: string, min: number, max: number): [from: number, to: number] {
  if (range === '*') return [min, max];
  const bounds = /^(\d+)-(\d+)$/.exec(range);
  if (bounds) return [Number(bounds[1]), Number(bounds[2])];
  const value = Number.parseInt(range, 10);
  return [value, value];
}

/** Whether the expression parses and matches some minute of the coming year. */
export function validateCron(expr: string): { ok: true } | { ok: false; reason: string } {
  try {
    if (findNextRun(parseCron(expr), new Date())) return { ok: true };
    return { ok: false, reason: `expression never matches within a year: "${expr}"` };
  } catch (error) {
    return { ok: false, reason: messageOf(error) };
  }
}

/**
 * The first matching minute after `after`, in UTC.
 * @public
 */
export function nextRunUtc(expr: string, after = new Date()): Date {
  const next = findNextRun(parseCron(expr), after);
  if (!next) throw new Error(`No next run found within a year for cron "${expr}"`);
  return next;
}

function findNextRun(cron: ParsedCron, after: Date): Date | undefined {
  const first = (Math.floor(after.getTime() / MINUTE_MS) + 1) * MINUTE_MS;
  const end = first + SEARCH_SPAN_MS;
  const minutes = cron[0].filter((minute) => minute >= 0 && minute < 60).sort((a, b) => a - b);
  for (let hour = first - (first % HOUR_MS); hour < end; hour += HOUR_MS) {
    if (!matchesHour(cron, utcParts(new Date(hour)))) continue;
    const next = minutes.map((minute) => hour + minute * MINUTE_MS).find((at) => at >= first && at < end);
    if (next !== undefined) return new Date(next);
  }
  return undefined;
}

export function matchesCron(expr: string, date: Date): boolean {
  return matches(parseCron(expr), utcParts(date));
}

export function matchesCronInTz(expr: string, date: Date, timeZone: string): boolean {
  return matches(parseCron(expr), datePartsInTz(date, timeZone));
}

/** Whether a task or trigger is due: in its zone, or in UTC without one. A schedule that cannot be read never is. */
export function isDue({ cron = '', timezone }: { cron?: string; timezone?: string }, minute: Date): boolean {
  try {
    return timezone ? matchesCronInTz(cron, minute, timezone) : matchesCron(cron, minute);
  } catch {
    return false;
  }
}

function matches(cron: ParsedCron, parts: ZonedDateParts): boolean {
  return cron[0].includes(parts.minute) && matchesHour(cron, parts);
}

function matchesHour([, hours, days, months, weekdays]: ParsedCron, parts: ZonedDateParts): boolean {
  return (
    hours.includes(parts.hour) &&
    days.includes(parts.day) &&
    months.includes(parts.month) &&
    weekdays.includes(parts.weekday)
  );
}

function utcParts(date: Date): ZonedDateParts {
  return {
    minute: date.getUTCMinutes(),
    hour: date.getUTCHours(),
    day: date.getUTCDate(),
    month: date.getUTCMonth() + 1,
    weekday: date.getUTCDay(),
  };
}

const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

/** A formatter is dear to make and to use, and every task of a zone asks for the same minute in turn. */
const zones = new Map<string, { format: Intl.DateTimeFormat; time?: number; parts?: ZonedDateParts }>();

/** What a wall clock in the IANA zone shows, this machine's without one; fails for an unknown zone. */
export function datePartsInTz(date: Date, timeZone = ''): ZonedDateParts {
  const zone = zones.get(timeZone) ?? { format: wallClock(timeZone) };
  zones.set(timeZone, zone);
  if (zone.parts && zone.time === date.getTime()) return zone.parts;
  const shown = Object.fromEntries(zone.format.formatToParts(date).map(({ type, value }) => [type, value]));
  zone.time = date.getTime();
  zone.parts = {
    minute: Number(shown.minute),
    hour: Number(shown.hour),
    day: Number(shown.day),
    month: Number(shown.month),
    weekday: WEEKDAYS.indexOf(shown.weekday ?? ''),
  };
  return zone.parts;
}

function wallClock(timeZone: string): Intl.DateTimeFormat {
  return new Intl.DateTimeFormat('en-US', {
    timeZone: timeZone || undefined,
    hourCycle: 'h23',
    minute: 'numeric',
    hour: 'numeric',
    day: 'numeric',
    month: 'numeric',
    weekday: 'short',
  });
}

/** A rough figure for the minutes between two runs, from the sizes of the fields alone. */
export function expectedIntervalMinutes(expr: string): number {
  return Math.max(1, Math.round(estimateInterval(parseCron(expr))));
}

function estimateInterval([minutes, hours, days, months, weekdays]: ParsedCron): number {
  if (minutes.length >= 59) return 1;
  if (hours.length >= 23) return 60 / minutes.length;
  const isEveryDay = days.length >= 28;
  const isEveryWeekday = weekdays.length === 7;
  if (months.length === 12) {
    if (isEveryDay) return isEveryWeekday ? DAY_MINUTES : DAY_MINUTES / weekdays.length;
    if (isEveryWeekday) return DAY_MINUTES / days.length;
  }
  return DAY_MINUTES / Math.max(days.length, weekdays.length);
}
