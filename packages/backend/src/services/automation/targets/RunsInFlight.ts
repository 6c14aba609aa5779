import { setImmediate } from 'node:timers/promises';
import type { RunJournal } from './RunJournal.ts';

/** The work that automation has under way on machines, so that the end of the process can close it truthfully. */
export class RunsInFlight {
  /** For a process that comes to no end. */
  readonly journal: RunJournal | undefined;
  readonly #stop = new AbortController();
  readonly #running = new Set<Promise<unknown>>();

  constructor(journal?: RunJournal) {
    this.journal = journal;
  }

  /** Once it has fired, no tab opens and no command starts, not even a rollback: nobody would see it to its end. */
  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  track<Result>(work: Promise<Result>): Promise<Result> {
    this.#running.add(work);
    return work.finally(() => this.#running.delete(work));
  }

  /** Interrupts every run, and resolves when each has written its record. */
  async stop(): Promise<void> {
    this.#stop.abort(new Error('the application is shutting down'));
    await Promise.allSettled(this.#running);
    // Those who waited for a run close its change and stamp it in this turn of the event loop.
    await setImmediate();
  }
}
