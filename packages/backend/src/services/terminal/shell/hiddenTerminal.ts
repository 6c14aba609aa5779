import { begunSequence } from '../output/outputText.ts';
import { OSC_PREFIX, OSC_SUFFIX, stripReadyMarker } from './shellIntegrationMarkers.ts';

/** What a program asks its terminal before it goes on: where the cursor is, and what the terminal is. */
const PLACE_QUESTION = '\x1b[6n';
const ANSWERS: Record<string, string> = {
  [PLACE_QUESTION]: '\x1b[1;1R',
  '\x1b[c': '\x1b[?1;2c',
  '\x1b[0c': '\x1b[?1;2c',
};
const QUESTION = /\x1b\[(?:6n|0?c)/g;

/**
 * Answers a shell whose start nobody sees. The consoles of new Windows versions wait three seconds for that, and PowerShell
 * on Unix for ever.
 */
export class HiddenTerminal {
  readonly #write: (answer: string) => void;
  readonly #tellsPlace: () => boolean;
  #begun = '';

  /** Busybox asks for the place as well, goes on without it, and would take what is typed next for a part of the answer. */
  constructor(write: (answer: string) => void, tellsPlace = () => true) {
    this.#write = write;
    this.#tellsPlace = tellsPlace;
  }

  hear(output: string): void {
    const text = this.#begun + output;
    this.#begun = begunSequence(text);
    for (const [question] of text.matchAll(QUESTION))
      if (question !== PLACE_QUESTION || this.#tellsPlace()) this.#write(ANSWERS[question]!);
  }
}

/**
 * What a tab shows of a PowerShell that has just said that it is ready. The console of Windows places text by the rows that
 * it has counted, so the row of that word stays, as an empty one. It passes reports on sooner than text, also than the word.
 */
export function shownAfterStart(hidden: string, ready: number): string {
  const reports = hidden.slice(0, ready).match(REPORT) ?? [];
  return reports.join('') + stripReadyMarker(hidden.slice(ready));
}

const REPORT = new RegExp(`${RegExp.escape(OSC_PREFIX)}[^${OSC_SUFFIX}]*${OSC_SUFFIX}`, 'g');
