import { GAP_MARK } from './TerminalOutputSync.ts';
import type { TerminalSize } from './terminalSize.ts';

/** What the emulator takes at once: about a millisecond of work. */
const PIECE_LENGTH = 16_384;
/** A key's echo or a prompt, which is shown without waiting for a turn. */
const ECHO_LENGTH = 2048;

const MODE_SWITCH = /\x1b\[\?([\d;]+)[hl]/g;

interface Piece {
  text: string;
  isReplay: boolean;
  /** The emulator has this size while it parses the text. */
  size?: TerminalSize;
}

export interface QueueTarget {
  /** Shows the text before it returns. */
  parse(text: string, isReplay: boolean, size?: TerminalSize): void;
  requestTurn(turn: (lengthMs: number) => void, waitingLength: number): void;
  /** How many characters may wait. */
  limit(): number;
}

/**
 * The output that waits for one emulator. A page cannot slow a shell, so when more waits than the limit, the oldest
 * is passed over: it would have left the scrollback anyway, and the screen never lags far behind a Ctrl+C.
 */
export class OutputQueue {
  readonly #target: QueueTarget;
  #pieces: Piece[] = [];
  #waitingLength = 0;
  #hasTurn = false;
  /** Once output was passed over: its last switch of each mode (alternate screen, mouse), which outlasts the text. */
  #missedModes: Map<string, string> | undefined;

  constructor(target: QueueTarget) {
    this.#target = target;
  }

  write(text: string, isReplay: boolean, size?: TerminalSize): void {
    if (this.#pieces.length === 0 && text.length <= ECHO_LENGTH) {
      this.#target.parse(text, isReplay, size);
      return;
    }
    // Each change of size wraps all lines anew.
    const pieceLength = size ? text.length : PIECE_LENGTH;
    for (let start = 0; start < text.length; start += pieceLength) {
      this.#pieces.push({ text: text.slice(start, start + pieceLength), isReplay, size });
    }
    this.#waitingLength += text.length;
    const limit = this.#target.limit();
    while (this.#waitingLength > limit) this.#passOver(this.#take().text);
    this.#requestTurn();
  }

  clear(): void {
    this.#pieces = [];
    this.#waitingLength = 0;
    this.#missedModes = undefined;
  }

  #take(): Piece {
    const piece = this.#pieces.shift()!;
    this.#waitingLength -= piece.text.length;
    return piece;
  }

  #passOver(text: string): void {
    this.#missedModes ??= new Map();
    for (const [sequence, modes = ''] of text.matchAll(MODE_SWITCH)) {
      this.#missedModes.delete(modes);
      this.#missedModes.set(modes, sequence);
    }
  }

  #requestTurn(): void {
    if (this.#hasTurn || this.#pieces.length === 0) return;
    this.#hasTurn = true;
    this.#target.requestTurn((lengthMs) => {
      this.#hasTurn = false;
      this.#showUntil(performance.now() + lengthMs);
      this.#requestTurn();
    }, this.#waitingLength);
  }

  #showUntil(deadline: number): void {
    if (this.#missedModes) this.#target.parse([GAP_MARK, ...this.#missedModes.values()].join(''), true);
    this.#missedModes = undefined;
    while (this.#pieces.length > 0) {
      const { text, isReplay, size } = this.#take();
      this.#target.parse(text, isReplay, size);
      if (performance.now() >= deadline) return;
    }
  }
}
