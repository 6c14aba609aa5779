/** Resolves when the work is over, or after so long: what takes hours, or hangs, must not hold up the next for ever. */
export async function untilTurnIsOver(work: Promise<unknown>, longestMs: number): Promise<void> {
  const limit = Promise.withResolvers<void>();
  const timer = setTimeout(limit.resolve, longestMs).unref();
  await Promise.race([work, limit.promise]).finally(() => clearTimeout(timer));
}
