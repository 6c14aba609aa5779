import { abortIfNeeded } from '../../util/async/abort.ts';

export interface RunOptions {
  /** Without one a run may take as long as it likes. */
  timeoutMs?: number;
  signal?: AbortSignal;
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
  readonly #end: number;

  constructor({ timeoutMs = Number.POSITIVE_INFINITY, signal }: RunOptions = {}) {
    abortIfNeeded(signal);
    this.timeoutMs = timeoutMs;
    this.signal = signal;
    this.#end = performance.now() + timeoutMs;
  }

  /** The time that one step of the run has, at most so long. */
  forStep(limitMs: number): RunLimit {
    const timeoutMs = Math.min(limitMs, this.#end - performance.now());
    return new RunLimit({ timeoutMs, signal: this.signal });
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
