import type { PersistedTerminal, TabStateStorage } from '../collaborators.ts';

/** A burst of tab changes leads to one save, this long after the last of them. */
const PERSIST_FLUSH_DELAY_MS = 120;

/** Saves the tab list after changes, and never a list that is still being restored. */
export class TabStatePersistence {
  readonly #store: TabStateStorage | undefined;
  readonly #records: () => PersistedTerminal[];
  #timer: NodeJS.Timeout | undefined;
  #isRestoring = false;
  /** Whether the stored list is this run's own. Before that, an empty one only says that nothing is open yet. */
  #isOwnList = false;

  constructor(store: TabStateStorage | undefined, records: () => PersistedTerminal[]) {
    this.#store = store;
    this.#records = records;
  }

  schedule(): void {
    if (!this.#store) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush(), PERSIST_FLUSH_DELAY_MS);
  }

  flush(): void {
    clearTimeout(this.#timer);
    if (!this.#store || this.#isRestoring) return;
    const records = this.#records();
    if (records.length === 0 && !this.#isOwnList) return;
    this.#isOwnList = true;
    this.#store.save(records);
  }

  /** Hands the stored tabs to `open`, one after the other, and saves what has become of them. */
  async restore(open: (terminal: PersistedTerminal) => Promise<void>): Promise<void> {
    const stored = this.#store?.load() ?? [];
    if (stored.length === 0) return;
    this.#isRestoring = true;
    try {
      for (const terminal of stored) await open(terminal);
    } finally {
      this.#isRestoring = false;
    }
    this.#isOwnList = true;
    this.flush();
  }
}
