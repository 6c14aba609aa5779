import type { HeadlessScreen } from '../output/HeadlessScreen.ts';

/** What a terminal answers by itself: reports of cursor, focus, mouse and colours. Nobody has typed them. */
const TERMINAL_REPLY = /\x1b\[[?>]?[\d;]*(?:[cRnIOt]|\$y)|\x1b\[<[\d;]+[mM]|\x1b[\]P].*?(?:\x07|\x1b\\)/gs;
const PASTE = /\x1b\[200~.*?\x1b\[201~/gs;
const LINE_END = /[\r\n\x03]/;
const ESCAPED_RETURN = /(?<!\\)\\[\r\n]$/;

/** The exit code of what Ctrl-C has ended. */
export const INTERRUPTED = 130;

/** What bash and zsh show when they ask for the rest of a command. */
const CONTINUATION_PROMPT = /^[\w ]*> /;
/**
 * The same of a shell that announces nothing. Interpreters prompt like that too, so the line above must show a command
 * that goes on.
 */
const CONTINUED_LINE = /[$#%>] .*(?:\\|\||&&) *\n(?:pipe|cmdand|cmdor)?>(?: .*)?$/;
/** How far above the cursor such a command's prompt is looked for. */
const CONTINUED_ROWS = 20;
const PROMPT_END = /[$#%>] $/;
/** How the usual prompts of bash end, for a user and for root; "postgres=# " is none of them. */
const BASH_PROMPT_END = /(?:\$|@.*:.*#|\]#|sh-[\d.]+#) $/;

/** Where a tab's command line stands, by what was typed into it and what its shell has announced. */
export class CommandLine {
  /** Whether somebody has typed something without sending it off. */
  hasPendingText = false;
  readonly #screen: HeadlessScreen;
  /** Of the tab's own shell: "entered" has been sent a line, but has begun no command with it. */
  #shell: 'unknown' | 'prompting' | 'entered' | 'running' = 'unknown';
  /** Nearly every prompt ends in a blank, and hardly any command. */
  #ownPromptEnd = ' ';
  /** Returns and interrupts that the shell still has to answer, each with a new prompt. */
  #unanswered = 0;
  #announcesCommands = false;
  /** Whether the running command has been sent an interrupt, which may come too late for it. */
  #isInterrupted = false;
  /** Whether no effect of an interrupt has been seen since it was sent. */
  #mayHoldInterrupt = false;
  #lastKeys = '';

  constructor(screen: HeadlessScreen) {
    this.#screen = screen;
  }

  /** Whether the shell that reports its commands is the one who reads the next line. */
  get isAtOwnPrompt(): boolean {
    return this.#shell === 'prompting';
  }

  /** Whether every return and interrupt has had its effect; one that is under way would hit the next command. */
  get isSettled(): boolean {
    return this.#unanswered === 0 || this.#shell === 'running';
  }

  /** Whether the shell may drop the first letter of the next line, as bash does for an interrupt that came too late. */
  get mayLoseLetter(): boolean {
    return (
      this.#mayHoldInterrupt &&
      (this.isAtOwnPrompt || this.isHeldUp || BASH_PROMPT_END.test(this.#textBeforeInterrupt))
    );
  }

  /** Bash may have shown the interrupt and gone back to the beginning of the line, to draw the prompt at the next key. */
  get #textBeforeInterrupt(): string {
    const { cursorLine, cursorColumn, textBeforeCursor } = this.#screen;
    const shown = cursorColumn > 0 ? textBeforeCursor : this.#screen.textBetween(cursorLine, cursorLine);
    return shown.replace(/\^C$/, '');
  }

  /** Whether the shell announces its commands, by its latest one; a start file may have ended that, so it is asked once. */
  expectsAnnouncement(): boolean {
    const announces = this.#announcesCommands;
    this.#announcesCommands = false;
    return announces;
  }

  /** Whether the shell has a line that it does not run, although it announces what it runs. */
  get isHeldUp(): boolean {
    return this.#shell === 'entered' && this.#announcesCommands;
  }

  /** What the shell has not answered by now has been taken by a program, or got lost. */
  settle(): void {
    this.#unanswered = 0;
  }

  /** Whether the next line is read by that shell, or by one that looks like bash, as after `sudo -i` or `ssh`. */
  get isAtShellPrompt(): boolean {
    return this.isAtOwnPrompt || BASH_PROMPT_END.test(this.#screen.textBeforeCursor);
  }

  /** Whether a shell waits for the rest of a command, so that the next line would become part of it. */
  get isContinued(): boolean {
    if (this.isAtOwnPrompt) return false;
    // Over a slow line the keys tell it long before the screen does.
    if (ESCAPED_RETURN.test(this.#lastKeys)) return true;
    const screen = this.#screen;
    if (this.#shell === 'entered') return CONTINUATION_PROMPT.test(screen.textBeforeCursor);
    const { cursorLine } = screen;
    return CONTINUED_LINE.test(screen.textBetween(Math.max(0, cursorLine - CONTINUED_ROWS), cursorLine));
  }

  /**
   * Whether the shell may have put text on the line by itself: a command from its history that it wants confirmed, or
   * what a picker has chosen. The return key has then gone to the shell without beginning a command.
   */
  get mayHoldRecalledText(): boolean {
    if (this.#shell === 'entered') return true;
    const last = this.#screen.textBeforeCursor.slice(-1);
    return this.isAtOwnPrompt && last.trim() !== '' && last !== this.#ownPromptEnd;
  }

  /** The line is known to be empty, so what stands before the cursor is the prompt. */
  cleared(): void {
    this.#ownPromptEnd = this.#screen.textBeforeCursor.slice(-1);
  }

  /** The text before the cursor, where it looks like the prompt of some shell. */
  get prompt(): string | undefined {
    const text = this.#screen.textBeforeCursor;
    return PROMPT_END.test(text) ? text : undefined;
  }

  /** Takes note of input; answers whether it sends a line off or cancels one. */
  noteInput(input: string): boolean {
    const keys = input.replace(TERMINAL_REPLY, '').replace(PASTE, 'pasted');
    this.#lastKeys = (this.#lastKeys + keys).slice(-3);
    const lines = keys.split(LINE_END);
    const endsLine = lines.length > 1;
    this.hasPendingText = lines.at(-1) !== '' || (this.hasPendingText && !endsLine);
    const interrupts = keys.includes('\x03');
    this.#mayHoldInterrupt = interrupts || (this.#mayHoldInterrupt && !endsLine);
    if (this.#shell === 'running') this.#isInterrupted ||= interrupts;
    else if (this.#shell !== 'unknown') this.#unanswered += lines.length - 1;
    if (endsLine && this.isAtOwnPrompt) this.#shell = 'entered';
    return endsLine;
  }

  shellPrompts(exitCode?: number): void {
    this.#shell = 'prompting';
    if (this.#unanswered > 0) this.#unanswered--;
    if (exitCode === INTERRUPTED) this.#mayHoldInterrupt = false;
    else if (this.#isInterrupted) this.#unanswered++;
    this.#isInterrupted = false;
  }

  commandBegins(): void {
    this.#announcesCommands = true;
    this.#shell = 'running';
    this.#isInterrupted = false;
  }

  sessionStarted(): void {
    this.#shell = 'unknown';
    this.hasPendingText = false;
    this.#lastKeys = '';
    this.#unanswered = 0;
    this.#announcesCommands = false;
    this.#isInterrupted = false;
    this.#mayHoldInterrupt = false;
  }
}
