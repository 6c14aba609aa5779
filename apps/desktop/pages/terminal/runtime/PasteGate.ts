import type { Terminal } from '@xterm/xterm';
import { makeAutoObservable } from 'mobx';
import { broadcastStore } from '../../shell/state/broadcastStore.ts';
import { stripControlCharacters } from './stripControlCharacters.ts';

export interface PasteQuestion {
  text: string;
  /** It comes up by itself, and not by the user's own key or click. */
  isUnasked: boolean;
}

/** The one way of pasted text into a terminal. Lines that would run there wait until the user has seen and allowed them. */
export class PasteGate {
  question: PasteQuestion | undefined;
  readonly #terminalId: string;
  readonly #term: Terminal;

  constructor(terminalId: string, term: Terminal) {
    this.#terminalId = terminalId;
    this.#term = term;
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /** What a page, a model or another program has written may hold more than the user saw. */
  paste(written: string, isUnasked = false): void {
    const text = stripControlCharacters(written);
    if (/[\r\n]/.test(text) && this.#runsPastedLines()) this.question = { text, isUnasked };
    else if (text) this.#term.paste(text);
  }

  answer(isAllowed: boolean): void {
    if (isAllowed && this.question) this.#term.paste(this.question.text);
    this.question = undefined;
  }

  #runsPastedLines(): boolean {
    // The paste also reaches the broadcast group, of whose programs nothing is known here.
    return !this.#term.modes.bracketedPasteMode || broadcastStore.targetsOf(this.#terminalId).length > 0;
  }
}
