/**
 * Whatever starts a session's run or changes its stored conversation takes a turn, in the order of the calls. A turn
 * begins at once when nothing else is under way, so that a start and a stop sent together meet in that order.
 */
export class SessionTurns {
  readonly #latest = new Map<string, Promise<void>>();

  async take<T>(sessionIds: readonly string[], task: () => T | Promise<T>): Promise<T> {
    const turn = Promise.withResolvers<void>();
    const before = sessionIds.flatMap((id) => this.#latest.get(id) ?? []);
    for (const id of sessionIds) this.#latest.set(id, turn.promise);
    if (before.length > 0) await Promise.all(before);
    try {
      return await task();
    } finally {
      turn.resolve();
      for (const id of sessionIds) {
        if (this.#latest.get(id) === turn.promise) this.#latest.delete(id);
      }
    }
  }
}
