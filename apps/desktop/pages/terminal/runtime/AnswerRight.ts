/**
 * Programs ask their terminal questions (the cursor's place, its colours), and a second answer would reach the shell
 * as typed text. Of the windows that follow a tab, the one that holds this right answers. It is a lock of the
 * browser, which hands it on when its window closes, reloads or crashes.
 */
export class AnswerRight {
  isHeld = false;
  readonly #name: string;
  #withdraw = () => {};

  constructor(terminalId: string) {
    this.#name = `terminal-answers:${terminalId}`;
  }

  /** Takes it from whichever window has it. That cannot fail, so a question that comes meanwhile is answered here. */
  claim(): void {
    if (this.isHeld) return;
    this.#request(true);
  }

  release(): void {
    this.#withdraw();
    this.isHeld = false;
  }

  #request(steal: boolean): void {
    this.#withdraw();
    this.isHeld = steal;
    const waiting = new AbortController();
    const held = Promise.withResolvers<void>();
    this.#withdraw = () => {
      waiting.abort();
      held.resolve();
    };
    const hold = () => {
      if (!waiting.signal.aborted) this.isHeld = true;
      return held.promise;
    };
    navigator.locks
      .request(this.#name, steal ? { steal } : { signal: waiting.signal }, hold)
      .catch((error) => {
        // Another window has taken it: this one is next in line.
        if (!waiting.signal.aborted && error.name === 'AbortError') this.#request(false);
      });
  }
}
