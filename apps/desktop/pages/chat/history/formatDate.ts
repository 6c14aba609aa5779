import { DAY_MS, HOUR_MS, MINUTE_MS } from '@tovrel/shared/util/durations.ts';
import type { TranslationTable } from '../../shell/i18n/translations.ts';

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
