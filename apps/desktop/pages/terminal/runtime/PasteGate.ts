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
  /** The first text is asked about, and the others come after it. */
  readonly waiting: PasteQuestion[] = [];
  /** Tells one question from the next. */
  answered = 0;
  readonly #terminalId: string;
  readonly #term: Pick<Terminal, 'paste' | 'modes'>;

  constructor(terminalId: string, term: Pick<Terminal, 'paste' | 'modes'>) {
    this.#terminalId = terminalId;
    this.#term = term;
    makeAutoObservable(this, {}, { autoBind: true });
  }

  get question(): PasteQuestion | undefined {
    return this.waiting[0];
  }

  /** The tabs that get what is pasted: this one, and those of its broadcast group. */
  get tabIds(): string[] {
    return [this.#terminalId, ...broadcastStore.targetsOf(this.#terminalId)];
  }

  /** What a page, a model or another program has written may hold more than the user saw. */
  paste(written: string, isUnasked = false): void {
    this.waiting.push({ text: stripControlCharacters(written), isUnasked });
    if (this.waiting.length === 1) this.#pasteUntilQuestion();
  }

  answer(isAllowed: boolean): void {
    this.answered++;
    const answered = this.waiting.shift();
    if (isAllowed && answered) this.#term.paste(answered.text);
    this.#pasteUntilQuestion();
  }

  #pasteUntilQuestion(): void {
    while (this.question && !this.#mustAskFor(this.question.text)) {
      const { text } = this.waiting.shift()!;
      if (text) this.#term.paste(text);
    }
  }

  #mustAskFor(text: string): boolean {
    return /[\r\n]/.test(text) && this.#runsPastedLines();
  }

  #runsPastedLines(): boolean {
    // Of the programs in the other tabs nothing is known here.
    return !this.#term.modes.bracketedPasteMode || this.tabIds.length > 1;
  }
}
