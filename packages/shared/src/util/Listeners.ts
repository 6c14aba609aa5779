import { logger } from './logger.ts';

const log = logger('Listeners');

/** Listeners that are called in the order in which they came; one that fails never stops the others. */
export class Listeners<Args extends unknown[] = []> {
  readonly #calls = new Set<(...args: Args) => void>();
  readonly #onFailure: (error: unknown, ...args: Args) => void;

  constructor(
    onFailure: (error: unknown, ...args: Args) => void = (error, ..._args) =>
      log.warn('A listener failed:', error),
  ) {
    this.#onFailure = onFailure;
  }

  get size(): number {
    return this.#calls.size;
  }

  /** Answers a function that removes it again. A listener that is added twice counts once. */
  add(call: (...args: Args) => void): () => void {
    this.#calls.add(call);
    return () => {
      this.#calls.delete(call);
    };
  }

  /** Resolves with the arguments of the next notice. */
  next(): Promise<Args> {
    return new Promise((resolve) => {
      const remove = this.add((...args) => {
        remove();
        resolve(args);
      });
    });
  }

  notify(...args: Args): void {
    for (const call of this.#calls) {
      try {
        call(...args);
      } catch (error) {
        this.#onFailure(error, ...args);
      }
    }
  }

  clear(): void {
    this.#calls.clear();
  }
}
