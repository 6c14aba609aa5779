import { CLEAR_SCREEN } from '../statusLines.ts';
import { HiddenTerminal, shownAfterStart } from './hiddenTerminal.ts';
import { KORVASH_READY_MARKER, stripReadyMarker } from './shellIntegrationMarkers.ts';

/** Longer than a shell needs on a busy machine; after that its user must see what keeps it from starting. */
const HOLD_LIMIT_MS = 30_000;
const MAX_HELD_LENGTH = 256 * 1024;

/**
 * Holds a shell's output back until the shell has announced that it is ready, and drops what came before. A shell
 * that ends, keeps silent or prints too much first shows all of it: there stands what went wrong.
 */
export class ReadinessHold {
  readonly #deliver: (text: string) => void;
  readonly #terminal: HiddenTerminal;
  readonly #limit: NodeJS.Timeout;
  #held: string | undefined = '';

  constructor(deliver: (text: string) => void, answer: (text: string) => void, limitMs = HOLD_LIMIT_MS) {
    this.#deliver = deliver;
    this.#terminal = new HiddenTerminal(answer);
    this.#limit = setTimeout(() => this.release(), limitMs).unref();
  }

  /** Takes a chunk of output; without a hold it is delivered at once. */
  push(chunk: string): void {
    if (this.#held === undefined) {
      this.#deliver(stripReadyMarker(chunk));
      return;
    }
    this.#held += chunk;
    const ready = this.#held.indexOf(KORVASH_READY_MARKER);
    if (ready >= 0) this.#end(CLEAR_SCREEN + shownAfterStart(this.#held, ready));
    else if (this.#held.length > MAX_HELD_LENGTH) this.release();
    else this.#terminal.hear(chunk);
  }

  /** Ends the hold without the announcement. */
  release(): void {
    if (this.#held !== undefined) this.#end(this.#held);
  }

  #end(text: string): void {
    clearTimeout(this.#limit);
    this.#held = undefined;
    this.#deliver(text);
  }
}
