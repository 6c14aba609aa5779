import type { TerminalRecord } from '@tovrel/shared/terminals.ts';
import type { TerminalBackend } from './TerminalBackend.ts';
import type { TerminalEvents } from './TerminalEvents.ts';
import { canWrite } from './tabReadiness.ts';

/** What may wait for a connecting tab, in UTF-16 code units; nobody types more than that ahead. */
const MAX_HELD_LENGTH = 262_144;

/** Passes input on to a tab in the order in which it came, and keeps what the tab cannot take yet. */
export class TabInput {
  readonly #record: Readonly<TerminalRecord>;
  readonly #backend: TerminalBackend;
  readonly #events: TerminalEvents;
  #held: string[] = [];
  #heldLength = 0;

  constructor(record: Readonly<TerminalRecord>, backend: TerminalBackend, events: TerminalEvents) {
    this.#record = record;
    this.#backend = backend;
    this.#events = events;
  }

  write(data: string): void {
    if (canWrite(this.#record)) {
      this.#backend.write(this.#record.ptyId, data);
      this.#events.data.notify(this.#record.id);
    } else if (this.#record.runtimeState !== 'exited') {
      this.#hold(data);
    }
  }

  /** Once too much waits, all of it goes, and what follows too: the rest of a command line is another command. */
  #hold(data: string): void {
    this.#heldLength += data.length;
    if (this.#heldLength > MAX_HELD_LENGTH) this.#held = [];
    else this.#held.push(data);
  }

  /** Types Ctrl-C, whatever else is on its way. */
  interrupt(): void {
    this.#backend.write(this.#record.ptyId, '\x03');
  }

  /** Sends what was held; for the moment in which the tab turns ready. */
  release(): void {
    const held = this.#held.join('');
    this.discard();
    if (held) this.#backend.write(this.#record.ptyId, held);
  }

  /** Drops what was held. */
  discard(): void {
    this.#held = [];
    this.#heldLength = 0;
  }
}
