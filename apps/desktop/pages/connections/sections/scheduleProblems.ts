import { datePartsInTz, validateCron } from '@tovrel/shared/automation/cron.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

// The scheduler says nothing about a text that it cannot read: the entry never runs, or its pause is none.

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

function failureOf(read: () => unknown): string | undefined {
  try {
    read();
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}
