import type { TranslationTable } from '../../shell/i18n/translations.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** The age of a time in words; from a week on, its date. */
export function formatDate(
  time: number,
  texts: TranslationTable['chat']['history'],
  now = Date.now(),
): string {
  const elapsed = now - time;
  if (elapsed < MINUTE_MS) return texts.justNow;
  if (elapsed < HOUR_MS) return texts.minutesAgo(Math.floor(elapsed / MINUTE_MS));
  if (elapsed < DAY_MS) return texts.hoursAgo(Math.floor(elapsed / HOUR_MS));
  if (elapsed < 7 * DAY_MS) return texts.daysAgo(Math.floor(elapsed / DAY_MS));
  return new Date(time).toLocaleDateString();
}
