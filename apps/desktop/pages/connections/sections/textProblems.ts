import { datePartsInTz, validateCron } from '@tovrel/shared/automation/cron.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

// Nobody says anything about a text that cannot be read: the entry never runs, or its pause is none.

export function problemInCron(cron = ''): string | undefined {
  if (!cron.trim()) return undefined;
  const checked = validateCron(cron);
  return checked.ok ? undefined : checked.reason;
}

export function problemInTimezone(timezone?: string): string | undefined {
  return failureOf(() => datePartsInTz(new Date(), timezone));
}

export function problemInDate(date?: string): string | undefined {
  return date ? failureOf(() => new Date(date).toISOString()) : undefined;
}

/** What the engine that reads the pattern knows and this one does not: "(?i)", and the P of "(?P<name>". */
const FOREIGN_SYNTAX = /\(\?[imsU]+\)|(?<=\(\?)P(?=<)/g;

export function problemInPattern(pattern = ''): string | undefined {
  return failureOf(() => new RegExp(pattern.replace(FOREIGN_SYNTAX, '')));
}

function failureOf(read: () => unknown): string | undefined {
  try {
    read();
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}
