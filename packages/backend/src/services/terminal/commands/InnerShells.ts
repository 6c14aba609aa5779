import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import { SHORT_PROMPT_LENGTH } from './findPrompt.ts';
import { opensShell } from './opensShell.ts';

/** A line editor asks for a line with the first letter, and has taken it with the second one. */
const LINE_EDITOR = /\x1b\[\?2004([hl])/g;
const [LINE_AWAITED, LINE_TAKEN] = ['\x1b[?2004h', '\x1b[?2004l'];
const LINE_EDITOR_LENGTH = LINE_AWAITED.length;
/** Each of these may have a line editor ask anew without taking a line, as Enter does on an empty one of fish. */
const CONTROL_KEY = /[\x00-\x1f]/g;
const MAX_KEYS = 100;

/** The time, the exit code and other numbers of their own. Those in the name of a machine stay. */
const CHANGING = /\s*\[?(?<![\w.@-])\d+(?:[.:]\d+)*(?![\w.-])\]?/g;

interface InnerShell {
  /** Where in the tab's output the line stood that has led to it. */
  id: number;
  /** The prompt of that line, which stands there again once the shell has ended. */
  cameFrom: string;
}

/**
 * The shells that have been reached from within the one to which the tab's own shell has led, as by `ssh jump` and then `ssh db`.
 * Nobody reports when one of them ends, as db does with its connection, and the next line is for jump.
 */
export class InnerShells {
  readonly #ring: RingBufferView;
  /** The one to which the tab's own shell has led. */
  #outermost = 0;
  #shells: InnerShell[] = [];
  /** Where the line stood that leads to the innermost one, until its prompt is seen. */
  #awaitedFrom: number | undefined;
  #isLineAwaited = false;
  #readTo = 0;
  /** Where the output stood at each of the latest control keys. */
  #keysAt: number[] = [];

  constructor(ring: RingBufferView) {
    this.#ring = ring;
  }

  /** The tab's own shell prompts, so that all others have ended. */
  begin(promptOffset: number): void {
    this.#outermost = promptOffset;
    this.#shells = [];
    this.#awaitedFrom = undefined;
    this.#isLineAwaited = false;
    this.#readTo = promptOffset;
    this.#keysAt = [];
  }

  keysAreTyped(keys: string): void {
    const typed = (keys.match(CONTROL_KEY) ?? []).map(() => this.#ring.offset);
    this.#keysAt = [...this.#keysAt, ...typed].slice(-MAX_KEYS);
  }

  /** Whether the innermost one has yet to ask for a line. */
  get isAwaited(): boolean {
    return this.#awaitedFrom !== undefined && !this.isReached(this.#awaitedFrom);
  }

  /**
   * Whether a line editor has asked for a line since the one before has taken one, which stands there: what that leads to has
   * been reached, and may be about to end.
   */
  isReached(lineOffset = this.#outermost): boolean {
    const text = this.#ring.contentFrom(lineOffset);
    const taken = text.indexOf(LINE_TAKEN);
    return taken >= 0 && text.includes(LINE_AWAITED, taken);
  }

  get innermost(): number {
    return this.#shells.at(-1)?.id ?? this.#outermost;
  }

  has(id: number): boolean {
    return id === this.#outermost || this.#shells.some((shell) => shell.id === id);
  }

  /** A prompt stands there, and nothing behind it. */
  promptStands(prompt: string): void {
    const brokenAt = this.#findBrokenOff();
    const ended = this.#shells.findLastIndex(({ cameFrom }) => endsIn(prompt, cameFrom));
    this.#awaitedFrom = undefined;
    if (ended >= 0) this.#shells.length = ended;
    // Nobody knows how many have ended with it.
    else if (brokenAt !== undefined) {
      this.#outermost = brokenAt;
      this.#shells = [];
    }
  }

  /** The innermost one reads a line that has been typed at that prompt, or the tab's own shell does. */
  lineIsRead(line: string, prompt?: string): void {
    if (prompt !== undefined) this.promptStands(prompt);
    const isOpening = opensShell(line);
    this.#awaitedFrom = isOpening ? this.#ring.offset : undefined;
    if (isOpening && prompt !== undefined) this.#shells.push({ id: this.#ring.offset, cameFrom: prompt });
  }

  /**
   * Where a line editor asks for a line by itself although the one before it has taken none: that has been cut off, as by the end
   * of its connection. No job that reports, no new size and no clock has a shell ask anew.
   */
  #findBrokenOff(): number | undefined {
    const { offset } = this.#ring;
    const text = this.#ring.contentFrom(this.#readTo);
    const start = offset - text.length;
    // Some of the output is no longer kept.
    if (start > this.#readTo) this.#isLineAwaited = false;
    let brokenAt: number | undefined;
    for (const { 1: sign, index } of text.matchAll(LINE_EDITOR)) {
      const at = start + index;
      const isAskedFor = this.#keysAt[0] !== undefined && this.#keysAt[0] <= at;
      if (sign === 'l') this.#keysAt = this.#keysAt.filter((typedAt) => typedAt > at);
      else if (this.#isLineAwaited && isAskedFor) this.#keysAt.shift();
      else if (this.#isLineAwaited) brokenAt = at;
      this.#isLineAwaited = sign === 'h';
      this.#readTo = at + LINE_EDITOR_LENGTH;
    }
    this.#keysAt = [];
    // The last letters may be the beginning of one.
    this.#readTo = Math.max(this.#readTo, offset - LINE_EDITOR_LENGTH + 1);
    return brokenAt;
  }
}

/** Whether a line ends in a prompt that was seen before. An output or another shell's prompt may stand before it. */
function endsIn(line: string, prompt: string): boolean {
  const [now, before] = [line, prompt].map((text) => text.replace(CHANGING, ''));
  return (
    before !== '' && (now === before || (before!.length > SHORT_PROMPT_LENGTH && now!.endsWith(` ${before}`)))
  );
}
