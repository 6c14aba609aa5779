import { setImmediate } from 'node:timers/promises';

/** How long one piece of work may keep the event loop from everybody else. */
const SLICE_MS = 10;

/** Cuts long computations into pieces between which timers, input and output go on. */
export class TimeSlice {
  #endsAt = performance.now() + SLICE_MS;

  /** Gives way when the slice is used up; costs next to nothing otherwise. */
  async yieldIfUsedUp(): Promise<void> {
    if (performance.now() < this.#endsAt) return;
    await setImmediate();
    this.#endsAt = performance.now() + SLICE_MS;
  }
}
