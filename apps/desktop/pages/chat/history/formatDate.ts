const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** The age of a time in words; from a week on, its date. */
export function formatDate(time: number, now = Date.now()): string {
  const elapsed = now - time;
  if (elapsed < MINUTE_MS) return 'Just now';
  if (elapsed < HOUR_MS) return `${Math.floor(elapsed / MINUTE_MS)}m ago`;
  if (elapsed < DAY_MS) return `${Math.floor(elapsed / HOUR_MS)}h ago`;
  return elapsed < 7 * DAY_MS ? `${Math.floor(elapsed / DAY_MS)}d ago` : new Date(time).toLocaleDateString();
}
