import { setTimeout as delay } from 'node:timers/promises';

/** Far beyond what anything takes on a busy machine, and short of a test's own limit. */
export const PATIENCE_MS = 60_000;

/** Looks until it sees something, for what gives no event: a file, a process, a window's place. */
export async function waitFor<T>(
  what: string,
  look: () => T | Promise<T>,
): Promise<NonNullable<Exclude<T, false>>> {
  const deadline = performance.now() + PATIENCE_MS;
  while (performance.now() < deadline) {
    const seen = await look();
    if (seen) return seen as NonNullable<Exclude<T, false>>;
    await delay(20);
  }
  throw new Error(`Waited in vain for ${what}.`);
}
