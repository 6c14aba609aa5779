import { abortIfNeeded } from '../../util/async/abort.ts';

/** How long a command may take to end after Ctrl+C. One that waits for a dead share does not hear of it. */
const STOP_LIMIT_MS = 5000;

export interface RunOptions {
  /** Without one a run may take as long as it likes. */
  timeoutMs?: number;
  /** Gives the run up, with all that its shell holds. */
  signal?: AbortSignal;
  /** Ends the command as Ctrl+C does in a terminal. */
  interrupt?: AbortSignal;
}

export interface OutputPiece {
  stream: 'stdout' | 'stderr';
  text: string;
}

export interface ShownRunOptions extends RunOptions {
  /** Hears the output while the command runs. */
  onOutput?: (piece: OutputPiece) => void;
}

/** The time that a run on a Windows host has, from now on. A run that has been given up does not begin. */
export class RunLimit {
  readonly timeoutMs: number;
  readonly signal: AbortSignal | undefined;
  readonly #interrupt: AbortSignal | undefined;
  readonly #end: number;

  constructor({ timeoutMs = Number.POSITIVE_INFINITY, signal, interrupt }: RunOptions = {}) {
    abortIfNeeded(signal);
    this.timeoutMs = timeoutMs;
    this.signal = signal;
    this.#interrupt = interrupt;
    this.#end = performance.now() + timeoutMs;
  }

  /** The time that one step of the run has, at most so long. */
  forStep(limitMs: number): RunLimit {
    const timeoutMs = Math.min(limitMs, this.#end - performance.now());
    return new RunLimit({ timeoutMs, signal: this.signal });
  }

  /** From now on Ctrl+C asks the command to end, and a little later ends its shell if it has not. */
  heedInterrupt(askToEnd: () => Promise<unknown>, endShell: () => Promise<unknown>): Disposable {
    const interrupt = this.#interrupt;
    let timer: NodeJS.Timeout | undefined;
    const heed = () => {
      // A host that refuses to ask it is left with the other way.
      askToEnd().catch(() => {});
      timer = setTimeout(endShell, STOP_LIMIT_MS);
    };
    if (interrupt?.aborted) heed();
    else interrupt?.addEventListener('abort', heed);
    return {
      [Symbol.dispose]: () => {
        interrupt?.removeEventListener('abort', heed);
        clearTimeout(timer);
      },
    };
  }

  /**
   * How many seconds the host may take to answer that there is nothing new: less than the connection may stay silent,
   * and no longer than the run. Fails when the run has to end, with `message` when its time is up.
   */
  nextWait(idleLimitMs: number, message: string): number {
    abortIfNeeded(this.signal);
    const leftMs = this.#end - performance.now();
    if (leftMs <= 0) throw new Error(message);
    const silence = Math.floor((idleLimitMs * 2) / 3 / 1000);
    return Math.max(1, Math.min(silence, Math.ceil(leftMs / 1000)));
  }
}
