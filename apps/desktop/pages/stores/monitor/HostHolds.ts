/** The ids for which this window has asked something of the host that it must give back. */
export class HostHolds {
  readonly #held = new Set<string>();
  readonly #take: (id: string) => Promise<unknown>;
  readonly #release: (id: string) => Promise<unknown>;

  constructor(take: (id: string) => Promise<unknown>, release: (id: string) => Promise<unknown>) {
    this.#take = take;
    this.#release = release;
  }

  has(id: string): boolean {
    return this.#held.has(id);
  }

  /** Holds exactly these ids, and asks for the new ones in their order. One that is refused is asked for next time. */
  holdOnly(ids: readonly string[]): void {
    for (const id of this.#held) {
      if (ids.includes(id)) continue;
      this.#held.delete(id);
      // The host lets go of everything when the window closes.
      this.#release(id).catch(() => {});
    }
    for (const id of ids) {
      if (this.#held.has(id)) continue;
      this.#held.add(id);
      this.#take(id).catch(() => this.#held.delete(id));
    }
  }
}
