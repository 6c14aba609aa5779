import { insidesOf } from '@tovrel/shared/terminals/emulatorInsides.ts';
import { RESTORE_COLORS } from '@tovrel/shared/terminals/restoreColors.ts';
import { waitingOutputLimit } from '@tovrel/shared/terminals/scrollback.ts';
import type { Terminal } from '@xterm/xterm';
import { broadcastStore } from '../../shell/state/broadcastStore.ts';
import { OutputQueue } from './OutputQueue.ts';
import { requestOutputTurn } from './requestOutputTurn.ts';
import { CANCEL_SEQUENCE, TerminalOutputSync } from './TerminalOutputSync.ts';
import type { TerminalSize } from './terminalSize.ts';

const REPORTED_EVENTS = /^(mouse(down|up|move)|wheel|focus|blur)$/;

const FULL_RESET = `\x1bc${RESTORE_COLORS}`;

/** Also what the emulator answers to a program that switches these reports on. */
const FOCUS_REPORT = /^\x1b\[[IO]$/;

/** Both directions between an emulator and its tab in the host. */
export class TerminalStream implements Disposable {
  readonly #terminalId: string;
  readonly #term: Terminal;
  readonly #queue: OutputQueue;
  readonly #sync: TerminalOutputSync;
  readonly #isShown: () => boolean;
  readonly #stopListening: () => void;
  /** What the emulator sends while it parses is an answer to that output. */
  #parsing: 'live' | 'replay' | undefined;
  #isDisposed = false;

  constructor(terminalId: string, term: Terminal, isShown: () => boolean) {
    this.#terminalId = terminalId;
    this.#term = term;
    this.#isShown = isShown;
    this.#queue = new OutputQueue({
      parse: (text, isReplay, size) => this.#parse(text, isReplay, size),
      requestTurn: (turn, waitingLength) =>
        requestOutputTurn(turn, {
          isShown: isShown(),
          hasFocus: document.activeElement === term.textarea,
          waitingLength,
        }),
      limit: () => waitingOutputLimit(term.options.scrollback ?? 0),
    });
    const source = {
      readScreen: () => korvash.terminal.getScreen(terminalId),
      readDelta: (offset: number) => korvash.terminal.getBufferDelta(terminalId, offset),
    };
    this.#sync = new TerminalOutputSync(source, {
      begin: (screen) => this.#queue.write(screen.data, true, screen),
      write: (text, isReplay) => this.#queue.write(text, isReplay),
      reset: () => {
        this.#queue.clear();
        this.show(CANCEL_SEQUENCE + FULL_RESET);
      },
    });
    this.#stopListening = korvash.terminal.onData((chunk) => {
      if (chunk.terminalId === terminalId) this.#sync.push(chunk);
    });
    term.onData((data) => this.#send(data));
    // Mouse reports of the oldest form are bytes, and the host takes text: they fit up to column and row 95.
    term.onBinary((report) => /^[\0-\x7f]*$/.test(report) && this.#write(report));
  }

  /** Fetches what the tab has shown while nobody here followed it. */
  catchUp(): void {
    this.#sync.syncBufferedOutput();
  }

  /** Shows text that is no output of the tab. */
  show(text: string): void {
    this.#queue.write(text, true);
  }

  [Symbol.dispose](): void {
    this.#isDisposed = true;
    this.#stopListening();
    this.#queue.clear();
  }

  #parse(text: string, isReplay: boolean, size?: TerminalSize): void {
    if (this.#isDisposed) return;
    const { cols, rows } = this.#term;
    if (size) this.#term.resize(size.cols, size.rows);
    // The emulator parses at once what follows a key press, and otherwise on a timer of its own, where nobody could
    // tell its answers from typing. The public way to feign a key would also scroll down and drop the selection.
    insidesOf(this.#term)._writeBuffer.handleUserInput();
    this.#parsing = isReplay ? 'replay' : 'live';
    try {
      this.#term.write(text);
    } finally {
      this.#parsing = undefined;
      // The emulator wraps the lines anew.
      if (size) this.#term.resize(cols, rows);
    }
  }

  #send(data: string): void {
    if (this.#parsing) {
      // The host answers programs, whichever windows there are. Only a window knows where the keys go.
      if (this.#parsing === 'live' && this.#isShown() && FOCUS_REPORT.test(data)) this.#write(data);
      return;
    }
    this.#write(data);
    // Reports of mouse and focus are for the program that asked for them.
    if (!REPORTED_EVENTS.test(window.event?.type ?? '')) broadcastStore.fanOut(this.#terminalId, data);
  }

  #write(data: string): void {
    // A tab that takes no input says so by its mark.
    korvash.terminal.write(this.#terminalId, data).catch(() => {});
  }
}
