import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import {
  BASH_PROMPT_END,
  CONTINUATION_PROMPT,
  CONTINUED_LINE,
  PROMPT_END,
  SHELL_PROMPT_END,
} from '../shell/prompts.ts';
import type { ShellState } from './ShellState.ts';

/** What a terminal answers by itself: reports of cursor, focus, mouse and colours. Nobody has typed them. */
export const TERMINAL_REPLY =
  /\x1b\[[?>]?[\d;]*(?:[cRnIOt]|\$y)|\x1b\[<[\d;]+[mM]|\x1b[\]P].*?(?:\x07|\x1b\\)/gs;
const PASTE = /\x1b\[200~.*?\x1b\[201~/gs;
const LINE_END = /[\r\n\x03]/g;
/** The Escape key, and no other whose code begins with it. */
const ESCAPE = /\x1b(?![[O])/;
const ESCAPED_RETURN = /(?<!\\)\\[\r\n]$/;

/** Whoever is typing a line goes on with it sooner, and would type the rest into the command that took its place. */
const TYPING_PAUSE_MS = 2000;

/** How far above the cursor the prompt of a command that goes on is looked for. */
const CONTINUED_ROWS = 20;

/** Where a tab's command line stands, by what was typed into it and what the screen shows of it. */
export class CommandLine {
  /** Whether somebody has typed something without sending it off. */
  hasPendingText = false;
  /**
   * Whether a shell that reports nothing has prompted, and nobody has typed since. What a job in the background prints
   * behind the prompt changes nothing about who reads the next line.
   */
  isAwaited = false;
  /** Whether somebody has pressed Escape on this line, after which a line editor like vi takes letters for commands. */
  isEscaped = false;
  readonly #screen: HeadlessScreen;
  readonly #shell: ShellState;
  #lastKeys = '';
  #typedAtMs = 0;

  constructor(screen: HeadlessScreen, shell: ShellState) {
    this.#screen = screen;
    this.#shell = shell;
  }

  /** The text before the cursor, where it looks like the prompt of some shell that waits for a line. */
  get prompt(): string | undefined {
    const { textBeforeCursor: text, isOnSentLine } = this.#screen;
    return !isOnSentLine && PROMPT_END.test(text) ? text : undefined;
  }

  /** Whether the text before the cursor ends as a shell's prompt does. */
  get isAtShellPrompt(): boolean {
    return SHELL_PROMPT_END.test(this.#screen.textBeforeCursor);
  }

  /** Whether an unknown shell looks like bash, as after `sudo -i` or `ssh`. */
  get isAtBashPrompt(): boolean {
    return BASH_PROMPT_END.test(this.#screen.textBeforeCursor);
  }

  /** Whether such a shell may drop the first letter of the next line, as bash does for an interrupt that came too late. */
  get mayLoseLetter(): boolean {
    return this.#lastKeys.endsWith('\x03') && BASH_PROMPT_END.test(this.#textBeforeInterrupt);
  }

  /** Bash may have shown the interrupt and gone back to the beginning of the line, to draw the prompt at the next key. */
  get #textBeforeInterrupt(): string {
    const { cursorLine, cursorColumn, textBeforeCursor } = this.#screen;
    const shown = cursorColumn > 0 ? textBeforeCursor : this.#screen.textBetween(cursorLine, cursorLine);
    return shown.replace(/\^C$/, '');
  }

  /** Whether a shell waits for the rest of a command, so that the next line would become part of it. */
  get isContinued(): boolean {
    if (this.#shell.isPrompting) return false;
    // Over a slow line the keys tell it long before the screen does.
    if (ESCAPED_RETURN.test(this.#lastKeys)) return true;
    const screen = this.#screen;
    if (this.#shell.holdsLine) return CONTINUATION_PROMPT.test(screen.textBeforeCursor);
    const { cursorLine } = screen;
    return CONTINUED_LINE.test(screen.textBetween(Math.max(0, cursorLine - CONTINUED_ROWS), cursorLine));
  }

  /** How long it takes at least until whoever is in the middle of a line has paused. */
  get pausesInMs(): number {
    if (!this.hasPendingText) return 0;
    return Math.max(0, this.#typedAtMs + TYPING_PAUSE_MS - Date.now());
  }

  /** Takes note of input; answers whether it sends a line off or cancels one. */
  noteInput(input: string): boolean {
    const keys = input.replace(TERMINAL_REPLY, '').replace(PASTE, 'pasted');
    if (!keys) return false;
    this.#lastKeys = (this.#lastKeys + keys).slice(-3);
    this.#typedAtMs = Date.now();
    this.isAwaited = false;
    const lineEnds = keys.match(LINE_END) ?? [];
    const endsLine = lineEnds.length > 0;
    this.isEscaped = (this.isEscaped && !endsLine) || ESCAPE.test(keys.split(LINE_END).at(-1)!);
    this.hasPendingText = !/[\r\n\x03]$/.test(keys);
    this.#shell.typed(lineEnds);
    return endsLine;
  }

  /** The system has typed a whole command. */
  commandTyped(): void {
    this.hasPendingText = false;
    this.isAwaited = false;
    this.isEscaped = false;
    this.#lastKeys = '\n';
  }

  /** What somebody had begun to type stands there again. */
  textGivenBack(): void {
    this.hasPendingText = true;
  }

  sessionStarted(): void {
    this.hasPendingText = false;
    this.isAwaited = false;
    this.isEscaped = false;
    this.#lastKeys = '';
  }
}
