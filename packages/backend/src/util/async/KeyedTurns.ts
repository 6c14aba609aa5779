/**
 * Lets tasks that share a key take turns, in the order of the calls. A task begins at once, before `take` returns, when
 * none of its keys is taken.
 */
export class KeyedTurns {
  readonly #latest = new Map<string, Promise<void>>();

  async take<T>(keys: readonly string[], task: () => T | Promise<T>): Promise<T> {
    const turn = Promise.withResolvers<void>();
    const before = keys.flatMap((key) => this.#latest.get(key) ?? []);
    for (const key of keys) this.#latest.set(key, turn.promise);
    if (before.length > 0) await Promise.all(before);
    try {
      return await task();
    } finally {
      turn.resolve();
      for (const key of keys) {
        if (this.#latest.get(key) === turn.promise) this.#latest.delete(key);
      }
    }
  }
}
