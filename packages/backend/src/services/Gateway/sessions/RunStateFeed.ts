import { Listeners } from '@tovrel/shared/util/Listeners.ts';

export interface GatewayRunStateSnapshot {
  /** The sessions with a run, in the order of their ids. */
  activeSessionIds: string[];
  activeCount: number;
}

type RunStateListener = (snapshot: GatewayRunStateSnapshot) => void;

/** Tells its listeners which sessions are busy, whenever that set has changed. */
export class RunStateFeed {
  readonly #listActiveSessionIds: () => string[];
  readonly #listeners = new Listeners<[GatewayRunStateSnapshot]>();
  #publishedKey = '';

  constructor(listActiveSessionIds: () => string[]) {
    this.#listActiveSessionIds = listActiveSessionIds;
  }

  /** The listener hears the current state at once; it must not throw. */
  add(listener: RunStateListener): () => void {
    const remove = this.#listeners.add(listener);
    listener(this.#snapshot());
    return remove;
  }

  publish(): void {
    const snapshot = this.#snapshot();
    const key = snapshot.activeSessionIds.join('\0');
    if (key === this.#publishedKey) return;
    this.#publishedKey = key;
    this.#listeners.notify(snapshot);
  }

  #snapshot(): GatewayRunStateSnapshot {
    const activeSessionIds = this.#listActiveSessionIds().sort();
    return { activeSessionIds, activeCount: activeSessionIds.length };
  }
}
