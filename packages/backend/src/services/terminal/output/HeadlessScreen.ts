import { boundLinks } from '@tovrel/shared/terminals/boundLinks.ts';
import { boundRepetitions } from '@tovrel/shared/terminals/boundRepetitions.ts';
import { cutHiddenCells } from '@tovrel/shared/terminals/cutHiddenCells.ts';
import { insidesOf } from '@tovrel/shared/terminals/emulatorInsides.ts';
import { followReversedScreen, REVERSED_SCREEN_MODE } from '@tovrel/shared/terminals/followReversedScreen.ts';
import { mendCornerErase } from '@tovrel/shared/terminals/mendCornerErase.ts';
import { mendRewrap } from '@tovrel/shared/terminals/mendRewrap.ts';
import { mendSavedStyle } from '@tovrel/shared/terminals/mendSavedStyle.ts';
import { RESTORE_COLORS } from '@tovrel/shared/terminals/restoreColors.ts';
import { separatePrompt } from '@tovrel/shared/terminals/separatePrompt.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import unicode from '@xterm/addon-unicode11';
import xterm from '@xterm/headless';
import type { TerminalSize } from '../tabs/terminalRuntimeConfig.ts';
import { drawScreen } from './drawScreen.ts';
import { takeTurns, type WaitingScreen } from './emulatorTurns.ts';
import { BRACKETED_PASTE_MODE, LineSigns } from './LineSigns.ts';
import { isEmptyBelowCursor, type PaneText, readPane, withoutOtherPane } from './pane.ts';
import type { CapturedScreen, ScreenMark } from './ScreenCapture.ts';
import { ScreenColors, type ThemeColors } from './ScreenColors.ts';

/** Lines above the screen that stay readable. */
export const SCROLLBACK_SIZE = 5000;

/** Output that waits for the emulator: its source is paused above the first length and resumed below the second. */
const PAUSE_ABOVE = 1_000_000;
const RESUME_BELOW = 250_000;
/** Where a source that cannot be paused runs so far ahead, the screen shows what comes later instead. */
const DISCARD_ABOVE = 32_000_000;
/**
 * The output that the emulator takes at once, about two milliseconds of work. Many busy tabs that change places more
 * often push each other's screens out of the processor's cache, which costs a fifth of the speed.
 */
const PIECE_LENGTH = 131_072;
/**
 * Some sequences cost a thousand times the work of plain text: a reset of two bytes takes half a millisecond. So the
 * emulator stops within a piece once that has taken this long, as it may after each step.
 */
const PIECE_LIMIT_MS = 10;
const STEP_LENGTH = 2048;

/** Ends reports of mouse and focus, and gives back what else a program has changed: screen, cursor, keys, colours. */
const FREE_TERMINAL = `\x1b[?5;1000;1002;1003;1004l\x1b[!p${RESTORE_COLORS}`;

/** A prompt and what is typed behind it fill no more. An output without a line end may fill the whole scrollback. */
const MAX_WRAPPED_ROWS = 20;

const MOUSE_MODES = { none: [], x10: [9], vt200: [1000], drag: [1002], any: [1003] };

/** How the windows draw a terminal, as far as programs can ask for it. */
export interface TerminalLook {
  cursorStyle: 'block' | 'underline' | 'bar';
  cursorBlink: boolean;
  colors: ThemeColors;
}

/** A tab's screen and scrollback as the user sees them, without a window. It is the one that answers programs. */
export class HeadlessScreen implements WaitingScreen, CapturedScreen {
  #built: xterm.Terminal | undefined;
  #size: TerminalSize;
  readonly #onBacklog: (isBacklogged: boolean) => void;
  readonly #onAnswer: (answer: string) => void;
  readonly #colors = new ScreenColors();
  #cursor: Pick<TerminalLook, 'cursorStyle' | 'cursorBlink'> = { cursorStyle: 'block', cursorBlink: false };
  /** Called whenever output has reached the screen. */
  readonly #observers = new Listeners();
  /** Output that waits for the emulator, and who waits for that output. */
  readonly #queue: (string | (() => void))[] = [];
  #waitingLength = 0;
  #isBacklogged = false;
  readonly signs = new LineSigns(this);
  #isReversed = false;
  #separatePrompt = () => {};
  #shownAtMs = 0;

  /** `onAnswer` is told what the terminal answers to a program's question in the output. */
  constructor(
    size: TerminalSize,
    onBacklog: (isBacklogged: boolean) => void,
    onAnswer: (answer: string) => void = () => {},
  ) {
    this.#size = size;
    this.#onBacklog = onBacklog;
    this.#onAnswer = onAnswer;
  }

  useLook({ colors, cursorStyle, cursorBlink }: TerminalLook): void {
    this.#colors.useTheme(colors);
    this.#cursor = { cursorStyle, cursorBlink };
    if (this.#built) this.#built.options = this.#cursor;
  }

  /** Building one takes milliseconds, which a restored tab that still waits for its shell must not cost the start. */
  get #terminal(): xterm.Terminal {
    this.#built ??= this.#build();
    return this.#built;
  }

  #build(): xterm.Terminal {
    const terminal = new xterm.Terminal({
      ...this.#size,
      ...this.#cursor,
      scrollback: SCROLLBACK_SIZE,
      allowProposedApi: true,
      // It would describe every byte that it dislikes, at length: any remote machine could fill the disk.
      logLevel: 'off',
    });
    // The windows' emulators have the same table of widths.
    terminal.loadAddon(new unicode.Unicode11Addon());
    terminal.unicode.activeVersion = '11';
    terminal.onResize(() => cutHiddenCells(terminal));
    terminal.onData((answer) => answer && this.#onAnswer(answer));
    insidesOf(terminal)._inputHandler.onColor((requests) => {
      const answer = this.#colors.take(requests);
      if (answer) this.#onAnswer(answer);
    });
    boundLinks(terminal);
    boundRepetitions(terminal);
    mendCornerErase(terminal);
    mendRewrap(terminal);
    mendSavedStyle(terminal);
    this.#separatePrompt = separatePrompt(terminal);
    followReversedScreen(terminal, (isReversed) => {
      this.#isReversed = isReversed;
    });
    this.signs.listen(terminal);
    return terminal;
  }

  get rows(): number {
    return this.#terminal.rows;
  }

  get columns(): number {
    return this.#terminal.cols;
  }

  /** True while the source should hold its output back. */
  get isBacklogged(): boolean {
    return this.#isBacklogged;
  }

  write(data: string): void {
    if (this.#waitingLength > DISCARD_ABOVE) return;
    this.#queue.push(data);
    this.#waitingLength += data.length;
    if (this.#waitingLength > PAUSE_ABOVE) this.#setBacklogged(true);
    takeTurns(this);
  }

  showNext(): void {
    if (this.#queue.length === 0) return;
    const text = this.#takePiece();
    const data = asciiAsBytes(text);
    const end = performance.now() + PIECE_LIMIT_MS;
    let length = 0;
    do {
      // The emulator parses at once what follows a key press. Its own timer would cost a millisecond for every step.
      this.#terminal.input('', true);
      this.#terminal.write(data.slice(length, length + STEP_LENGTH));
      length += STEP_LENGTH;
    } while (length < text.length && performance.now() < end);
    if (length < text.length) this.#queue.unshift(text.slice(length));
    this.#shown(Math.min(length, text.length));
  }

  /** Joins small chunks, but never across a place at which somebody waits. */
  #takePiece(): string {
    let piece = '';
    while (piece.length < PIECE_LENGTH) {
      const next = this.#queue[0];
      if (typeof next !== 'string') break;
      piece += next;
      this.#queue.shift();
    }
    return piece;
  }

  #shown(length: number): void {
    this.#waitingLength -= length;
    this.#shownAtMs = performance.now();
    if (this.#waitingLength < RESUME_BELOW) this.#setBacklogged(false);
    while (typeof this.#queue[0] === 'function') (this.#queue.shift() as () => void)();
    this.#observers.notify();
    if (this.#queue.length > 0) takeTurns(this);
  }

  #setBacklogged(isBacklogged: boolean): void {
    if (this.#isBacklogged === isBacklogged) return;
    this.#isBacklogged = isBacklogged;
    this.#onBacklog(isBacklogged);
  }

  /** Whether everything written so far is on the screen. */
  get isCurrent(): boolean {
    return this.#waitingLength === 0;
  }

  /** How long nothing has been written to it. */
  get quietMs(): number {
    return this.isCurrent ? performance.now() - this.#shownAtMs : 0;
  }

  /** Calls back once everything written so far is on the screen; at once when it is. */
  afterWrites(callback: () => void): void {
    if (this.isCurrent) callback();
    else this.#queue.push(callback);
  }

  /** Resolves when the condition holds after some output, when the time is up or when the signal fires. */
  until(condition: () => boolean, limitMs: number, signal?: AbortSignal): Promise<void> {
    if (limitMs <= 0 || condition() || signal?.aborted) return Promise.resolve();
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', end);
        stopObserving();
        resolve();
      };
      const stopObserving = this.#observers.add(() => {
        if (condition()) end();
      });
      const timer = setTimeout(end, limitMs);
      signal?.addEventListener('abort', end);
    });
  }

  resize({ cols, rows }: TerminalSize): void {
    if (cols !== this.#size.cols || rows !== this.#size.rows) this.#built?.resize(cols, rows);
    this.#size = { cols, rows };
  }

  dispose(): void {
    this.#queue.length = 0;
    this.#built?.dispose();
  }

  /** Whether a line editor waits for input, and so would take a pasted text as one piece. */
  get isEditingLine(): boolean {
    return this.#terminal.modes.bracketedPasteMode;
  }

  /** Whether old lines have begun to fall off the scrollback. */
  get isFull(): boolean {
    return this.#terminal.buffer.normal.baseY >= SCROLLBACK_SIZE;
  }

  /** The cursor's line, counted from the oldest kept one. */
  get cursorLine(): number {
    const { baseY, cursorY } = this.#terminal.buffer.active;
    return baseY + cursorY;
  }

  get cursorColumn(): number {
    return this.#terminal.buffer.active.cursorX;
  }

  get textBeforeCursor(): string {
    const line = this.#terminal.buffer.active.getLine(this.cursorLine);
    const text = line?.translateToString(false, 0, this.cursorColumn) ?? '';
    return this.isAlternate ? withoutOtherPane(text) : text;
  }

  get textBehindCursor(): string {
    return this.textBetween(this.cursorLine, this.cursorLine).slice(this.cursorColumn);
  }

  /** The text that ends at the cursor or, as that of some pagers, begins there. */
  get textAtCursor(): string {
    return this.textBeforeCursor || this.textBetween(this.cursorLine, this.cursorLine);
  }

  /** The text before the cursor from the beginning of a line that the screen has wrapped; only the end of a very long one. */
  get lineBeforeCursor(): string {
    if (this.isAlternate) return this.readPane().lines.at(-1)!;
    const buffer = this.#terminal.buffer.active;
    const lastRow = this.cursorLine;
    let text = this.textBeforeCursor;
    for (let row = lastRow; this.isWrapped(row) && row > lastRow - MAX_WRAPPED_ROWS; row--)
      text = (buffer.getLine(row - 1)?.translateToString() ?? '') + text;
    return text;
  }

  /** Whether a full-screen program has the screen, or has died without giving it back. It keeps no scrollback. */
  get isAlternate(): boolean {
    return this.#terminal.buffer.active.type === 'alternate';
  }

  /**
   * Whether the screen keeps less than it is sent: a full-screen program has it, or one that was killed, or some binary
   * output, has left it in a mode in which lines are cut, scroll out of sight or are drawn with frame characters.
   */
  get losesText(): boolean {
    const { buffers, _charsetService: charsets } = insidesOf(this.#terminal);
    const { scrollTop, scrollBottom } = buffers.active;
    return (
      this.isAlternate ||
      !this.#terminal.modes.wraparoundMode ||
      scrollBottom - scrollTop < this.rows - 1 ||
      charsets._charsets[charsets.glevel] !== undefined
    );
  }

  /** Output that shows the screen and scrollback as they are now, in a new emulator of that size. */
  draw(): TerminalSize & { data: string } {
    // The new emulator cannot know where the prompt begins, and may have another size.
    this.#separatePrompt();
    return { data: drawScreen(this.#terminal) + this.modeSwitches + this.#colors.changes, ...this.#size };
  }

  /** Puts another emulator into the modes of this one: keys, paste, reports of mouse and focus, cursor. */
  get modeSwitches(): string {
    const { modes } = this.#terminal;
    const { coreService, coreMouseService } = insidesOf(this.#terminal);
    const on = [
      ...(modes.applicationCursorKeysMode ? [1] : []),
      ...(this.#isReversed ? [REVERSED_SCREEN_MODE] : []),
      ...(modes.bracketedPasteMode ? [BRACKETED_PASTE_MODE] : []),
      ...(modes.sendFocusMode ? [1004] : []),
      ...(coreMouseService.activeEncoding === 'SGR' ? [1006] : []),
      ...(coreService.isCursorHidden ? [] : [25]),
      ...MOUSE_MODES[modes.mouseTrackingMode],
    ];
    return `\x1b[?1;5;25;1000;1004;1006;${BRACKETED_PASTE_MODE}l${on.length > 0 ? `\x1b[?${on.join(';')}h` : ''}`;
  }

  /** Takes the terminal from a program that went down with its session, and begins a new line; empty without either. */
  get programExit(): string {
    const lineEnd = this.#terminal.buffer.normal.cursorX > 0 ? '\r\n' : '';
    if (this.isAlternate) return `\x1b[?1049l${FREE_TERMINAL}${lineEnd}`;
    return (this.#terminal.modes.mouseTrackingMode === 'none' ? '' : FREE_TERMINAL) + lineEnd;
  }

  /** Moves all text into the scrollback and leaves an empty screen. */
  get pageBreak(): string {
    const { normal } = this.#terminal.buffer;
    let used = this.rows;
    while (used > 0 && !normal.getLine(normal.baseY + used - 1)?.translateToString(true)) used--;
    return `${FREE_TERMINAL}\x1b[${this.rows}H${'\n'.repeat(used)}\x1b[H`;
  }

  /** Marks a line by its distance from the cursor's; a full-screen program has none to mark. */
  markLine(linesBelowCursor = 0): ScreenMark | undefined {
    return this.#terminal.registerMarker(linesBelowCursor);
  }

  /** Marks the last line that has left the screen, which no program can change any more. */
  markLineAbove(): ScreenMark | undefined {
    return this.#terminal.registerMarker(-this.#terminal.buffer.active.cursorY - 1);
  }

  /**
   * Calls back whenever the cursor goes on to another line, until it is disposed of. Who paints the whole screen does that
   * without a line feed, and may come back to the same place: there the text up to the cursor tells it.
   */
  onNextLine(callback: () => void): { dispose(): void } {
    const lineFeeds = this.#terminal.onLineFeed(callback);
    const readText = () => (this.isAlternate ? this.readPane().lines.join('\n') : undefined);
    const before = readText();
    const stopObserving = this.#observers.add(() => this.isAlternate && readText() !== before && callback());
    return {
      dispose: () => {
        lineFeeds.dispose();
        stopObserving();
      },
    };
  }

  /** Whether nothing follows the cursor in its part of the screen. */
  get isEmptyBelowCursor(): boolean {
    return isEmptyBelowCursor(this.#terminal);
  }

  /** What the cursor's pane shows from its top to the cursor. */
  readPane(): PaneText {
    return readPane(this.#terminal);
  }

  /** Whether a line goes on from the one above. */
  isWrapped(line: number): boolean {
    return this.#lineAt(line)?.isWrapped === true;
  }

  /** Behind the last line of a full scrollback the emulator would find the oldest one. */
  #lineAt(index: number) {
    const buffer = this.#terminal.buffer.active;
    return index < buffer.length ? buffer.getLine(index) : undefined;
  }

  /** The text between two lines, both included; a long line that the screen has wrapped is one line again. */
  textBetween(firstLine: number, lastLine: number, lastColumn?: number): string {
    let text = '';
    for (let index = firstLine; index <= lastLine; index++) {
      const line = this.#lineAt(index);
      if (!line) continue;
      if (index > firstLine && !line.isWrapped) text += '\n';
      text += line.translateToString(true, 0, index === lastLine ? lastColumn : undefined);
    }
    return text;
  }

  /** Whether the last visible character of the text that ends in a line is shown inverse or dim, as shells' own marks are. */
  endsInMark(lastLine: number): boolean {
    const buffer = this.#terminal.buffer.active;
    for (let index = lastLine; index >= 0; index--) {
      const line = buffer.getLine(index);
      for (let column = this.#terminal.cols - 1; column >= 0; column--) {
        const cell = line?.getCell(column);
        if (cell?.getChars().trim()) return cell.isInverse() !== 0 || cell.isDim() !== 0;
      }
    }
    return false;
  }

  /** The last rows, blank ones below the cursor included, as far as they stand below another one. */
  lastRows(count: number, above = -1): string[] {
    const buffer = this.#terminal.buffer.active;
    const rows: string[] = [];
    for (let index = Math.max(above + 1, buffer.length - count); index < buffer.length; index++) {
      rows.push(buffer.getLine(index)?.translateToString(true) ?? '');
    }
    return rows;
  }
}

/**
 * The emulator reads bytes faster than a joined string. Other text stays a string: the emulator cuts long input into
 * parts, and may lose a character whose bytes it has cut apart.
 */
function asciiAsBytes(text: string): string | Uint8Array {
  return Buffer.byteLength(text) === text.length ? Buffer.from(text, 'latin1') : text;
}
