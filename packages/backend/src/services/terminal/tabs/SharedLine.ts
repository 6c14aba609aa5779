import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { canWrite } from './tabReadiness.ts';

const LINE_END = /[\r\n\x03]$/;

/**
 * A tab's part in a line that is typed into several tabs at once. One whose connection comes back in the middle of it would
 * run the rest alone, as another command: it takes part again from the next line on.
 */
export class SharedLine {
  #isBegun = false;
  #hasBeginning = false;
  /** Where the line began; nowhere while the tab goes from one local shell to the next, which then gets what was typed. */
  #session: object | undefined;

  /** Whether the tab takes these keys, which follow all that were asked about before. */
  takes(keys: string, { record, session }: { record: TerminalRecord; session?: object }): boolean {
    if (!this.#isBegun) {
      this.#session = session;
      this.#hasBeginning = true;
    }
    this.#isBegun = !LINE_END.test(keys);
    const isLost = this.#session !== undefined && this.#session !== session;
    if (isLost || !canWrite(record)) this.#hasBeginning = false;
    return this.#hasBeginning;
  }
}
