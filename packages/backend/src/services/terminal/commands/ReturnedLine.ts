/** Nobody has seen a line sooner. Questions in the window keep the same time. */
const UNSEEN_MS = 1000;

const PASTE_OR_ENTER = /\x1b\[200~.*?\x1b\[201~|[\r\n]/gs;

/**
 * A begun line that has come back behind a command. Whoever types at that moment may mean a new line, and their Enter would
 * run both as one. So none counts until the line has stood there unchanged for a second.
 */
export class ReturnedLine {
  #changedAtMs: number | undefined;

  comesBack(): void {
    this.#changedAtMs = performance.now();
  }

  leaves(): void {
    this.#changedAtMs = undefined;
  }

  /** What the shell gets of these keys. */
  filter(keys: string): string {
    if (this.#changedAtMs === undefined) return keys;
    if (performance.now() - this.#changedAtMs > UNSEEN_MS) {
      this.leaves();
      return keys;
    }
    const text = keys.replace(PASTE_OR_ENTER, (key) => (key.length > 1 ? key : ''));
    if (text) this.comesBack();
    return text;
  }
}
