import type { RawEventPublisher } from './collaborators.ts';

type TabListener = (terminalId: string) => void;

/** Listeners that are called in the order in which they came; one that fails never stops the others. */
export class TabListeners {
  readonly #listeners = new Set<{ call: TabListener }>();
  readonly #onFailure: (terminalId: string, error: unknown) => void;

  constructor(onFailure: (terminalId: string, error: unknown) => void = () => {}) {
    this.#onFailure = onFailure;
  }

  get size(): number {
    return this.#listeners.size;
  }

  /** Answers a function that removes this registration and no other. */
  add(call: TabListener): () => void {
    const entry = { call };
    this.#listeners.add(entry);
    return () => {
      this.#listeners.delete(entry);
    };
  }

  notify(terminalId: string): void {
    for (const { call } of this.#listeners) {
      try {
        call(terminalId);
      } catch (error) {
        this.#onFailure(terminalId, error);
      }
    }
  }
}

/** Everything that the terminal service tells others. */
export class TerminalEvents {
  publisher: RawEventPublisher | null = null;
  readonly created = new TabListeners();
  readonly data = new TabListeners();
  readonly closed = new TabListeners((terminalId, error) => {
    console.warn(`[TerminalService] terminal close listener failed for ${terminalId}:`, error);
  });

  send(channel: string, data: unknown): void {
    if (!this.publisher) {
      console.warn(`[TerminalService] Missing rawEventPublisher, dropped event: ${channel}`);
      return;
    }
    try {
      this.publisher(channel, data);
    } catch (error) {
      // The tab goes on, whatever happens to those who watch it.
      console.warn(`[TerminalService] Publishing ${channel} failed:`, error);
    }
  }
}
