/** Runs tasks one at a time in the order in which they come; a failure reaches only its own caller. */
export class TurnQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<T>(task: () => T | Promise<T>): Promise<T> {
    const turn = this.#last.then(
      () => task(),
      () => task(),
    );
    this.#last = turn;
    return turn;
  }
}
