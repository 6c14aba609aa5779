import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import {
  BASH_PROMPT_END,
  CONTINUATION_PROMPT,
  DEVICE_PROMPT,
  PERCENTAGE,
  PROMPT_END,
  SHELL_PROMPT_END,
  withoutPrompt,
} from '../shell/prompts.ts';
import { areHalfTyped, leaveText, recallCommand } from './begunKeys.ts';
import { plainText } from './commandOutput.ts';
import { findPrompt, SHORT_PROMPT_LENGTH } from './findPrompt.ts';
import { isStatementOpen } from './openStatement.ts';
import type { ShellState } from './ShellState.ts';
import { isWhole } from './typedCommand.ts';

/** What a terminal answers by itself: reports of cursor, focus, mouse and colours. Nobody has typed them. */
export const TERMINAL_REPLY =
  /\x1b\[[?>]?[\d;]*(?:[cRnIOt]|\$y)|\x1b\[<[\d;]+[mM]|\x1b[\]P].*?(?:\x07|\x1b\\)/gs;
const PASTE = /\x1b\[200~.*?\x1b\[201~/gs;
const PASTE_MARK = /\x1b\[20[01]~/g;
const LINE_END = /[\r\n\x03]/g;
const SENDING_KEY = /[\r\n\x04]/;
/** The Escape key, and no other whose code begins with it. */
const ESCAPE = /\x1b(?![[O])/;
const ESCAPED_RETURN = /(?<!\\)\\[\r\n]$/;

/** Whoever is typing a line goes on with it sooner, and would type the rest into the command that took its place. */
const LINE_PAUSE_MS = 2000;

/** What follows an interrupt sooner may be read before that. */
const INTERRUPT_PAUSE_MS = 50;

/** The terminal's report of where the cursor is, for which busybox asks behind each prompt. */
const CURSOR_REPORT = /^\x1b\[\d+;\d+R$/;
/** Until nothing has come for 50 ms, busybox takes what follows the report for a part of it, and loses up to 15 letters. */
const REPORT_PAUSE_MS = 100;

/** On an empty line Ctrl-D writes nothing, but leaves a program or a shell within the shell, and its prompt. */
const LEAVING_KEYS = /^\x04+$/;
/** What erases there, or goes to the left or right, writes nothing either. Ctrl-A and Ctrl-B may begin a key of tmux. */
const SILENT_KEYS = /^(?:[\x05\x06\b\v\x15\x17\x7f]|\x1b[[O][CDFH]|\x1b\[[1347]~)+$/;
/** Ctrl-Z and Ctrl-\ stop a program, and the terminal throws away what has been typed ahead. */
const STOPPING_KEY = /[\x1a\x1c]$/;
/** Behind these the terminal keeps what is left of a text that has been typed ahead, and echoes nothing of it again. */
const SHORTENING_KEY = /[\x04\b\x17\x7f]$/;
const END_OF_FULL_SCREEN = '\x1b[?1049l';

const HERE_DOCUMENT = /<<-?\s*['"\\]?\w/;
/** Ctrl-X, an interrupt and Escape, two of which are a whole key. */
const KEY_BEFORE_ANOTHER = /[\x03\x18]$|(?<!\x1b)(?:\x1b\x1b)*\x1b$/;
/** Keys that may change a line or recall another one. */
const EDITING_KEY = /[\x00-\x09\x0b-\x0c\x0e-\x1f\x7f]/;
/** It stays whatever else changes in a prompt: the directory, the time, an exit code or a branch. */
const PROMPT_NAME = /[\w.-]+@[\w.-]+|^[a-z][\w.-]*(?=[:$#%>(])/i;
/** What is kept of a command that somebody types, in UTF-16 code units. */
const MAX_COMMAND_LENGTH = 10_000;

/** The part of a tab's line that has been typed but not sent off, by whomever. */
export interface BegunLine {
  /** All keys, also those that change the line; a NUL in front stands for a part that was too long to keep. */
  keys: string;
  /** Whether it goes on with a command of which the shell has other lines already. */
  isContinued: boolean;
}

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
  /** The prompt of a shell that reports nothing, as it was when somebody typed behind it last. */
  knownPrompt = '';
  /** Whether the terminal has answered a program since the last line. What that has left unread stands on the next one. */
  mayHoldAnswer = false;
  /** Whether nothing shows yet that the terminal's last report of the cursor has been read. */
  mayReadReport = false;
  readonly #screen: HeadlessScreen;
  readonly #shell: ShellState;
  readonly #ring: RingBufferView;
  #lastKeys = '';
  #typedAtMs = 0;
  /** How often somebody has typed since the tab was opened. */
  inputs = 0;
  /** How often they have sent a line off that was not empty, and not only cancelled one, or have left something by Ctrl-D. */
  sentLines = 0;
  /** Whether another shell has read a line since the tab's own has prompted. What is typed ahead goes to that one, too. */
  isReadElsewhere = false;
  #reportedAtMs = 0;
  /** All keys since a shell that reports nothing has begun to read a command, which may have several lines. */
  #command = '';
  /** What has been typed of the line since the tab's own shell has prompted for it. */
  #keysAtPrompt = '';
  /** Where the tab's output stood when the last key was typed. */
  #typedAtOffset = 0;
  /** Whether the line was begun behind a prompt, and not while something ran. */
  #isBegunAtPrompt = false;

  constructor(screen: HeadlessScreen, shell: ShellState, ring: RingBufferView) {
    this.#screen = screen;
    this.#shell = shell;
    this.#ring = ring;
  }

  /** The text before the cursor, where it looks like the prompt of some shell or device that waits for a line. */
  get prompt(): string | undefined {
    const { lineBeforeCursor: text, signs } = this.#screen;
    const isPrompt = PROMPT_END.test(text) ? !PERCENTAGE.test(text) : DEVICE_PROMPT.test(text);
    return !signs.isOnSentLine && isPrompt ? text : undefined;
  }

  /** The user and the machine that the prompt names, as in "ann@jump:~$ "; empty where it names none. */
  get promptName(): string | undefined {
    const { prompt, knownPrompt } = this;
    if (prompt === undefined) return undefined;
    // An output may stand before it.
    const found = knownPrompt.length > SHORT_PROMPT_LENGTH ? findPrompt(prompt, knownPrompt) : undefined;
    return PROMPT_NAME.exec(prompt.slice(found?.start))?.[0] ?? '';
  }

  /**
   * Whether nothing stands on it that somebody has typed. The latest keys may have been deleted since, or went to a program
   * that shows none, such as a pager. What is typed ahead is echoed meanwhile.
   */
  get isUntouched(): boolean {
    if (!this.hasPendingText) return true;
    if (this.#shell.promptOffset > this.#typedAtOffset && !this.#isTypedAhead) return true;
    // Over a slow line they may have yet to show.
    if (this.#ring.offset === this.#typedAtOffset && !SILENT_KEYS.test(this.#begunKeys)) return false;
    if (LEAVING_KEYS.test(this.#begunKeys) && this.prompt !== undefined) return true;
    // Nobody has typed behind a prompt yet.
    const isAlone = this.isPromptAlone || (this.knownPrompt === '' && this.prompt !== undefined);
    return isAlone && (this.#isBegunAtPrompt ? !this.isEscaped : !this.#isTypedAhead);
  }

  /** Whether somebody has typed since the tab's own shell has prompted, and has not cancelled that. */
  get isTypedAtPrompt(): boolean {
    return this.#typedAtOffset > this.#shell.promptOffset && !this.isCancelled;
  }

  /** Whether the screen shows nothing behind the prompt. Another pane may stand before it. */
  get isPromptAlone(): boolean {
    const { knownPrompt } = this;
    const { lineBeforeCursor: text, isEmptyBelowCursor } = this.#screen;
    const isAtEnd = knownPrompt.length > SHORT_PROMPT_LENGTH && text.endsWith(knownPrompt);
    return knownPrompt !== '' && (isAtEnd || text === knownPrompt) && isEmptyBelowCursor;
  }

  /** Whether a text that nobody has sent stands behind the prompt. */
  get isBegun(): boolean {
    const { knownPrompt, hasPendingText } = this;
    return hasPendingText && knownPrompt !== '' && this.#screen.lineBeforeCursor.includes(knownPrompt);
  }

  /** Whether what was typed while something ran may wait for the shell still. */
  get #isTypedAhead(): boolean {
    if (STOPPING_KEY.test(this.#lastKeys)) return false;
    if (SHORTENING_KEY.test(this.#lastKeys)) return true;
    const output = this.#ring.contentFrom(this.#typedAtOffset);
    if (output.length < this.#ring.offset - this.#typedAtOffset) return true;
    // What a program shows on a screen of its own is no echo.
    const lines = plainText(output.split(END_OF_FULL_SCREEN).at(-1)!).split(/[\r\n]/);
    const last = lines.pop() ?? '';
    const key = this.#lastKeys.at(-1) ?? '';
    const echo = key < ' ' ? `^${String.fromCharCode(key.charCodeAt(0) + 64)}` : key;
    return [...lines, last.slice(0, findPrompt(last, this.knownPrompt)?.start)].some((line) =>
      line.includes(echo),
    );
  }

  /** What has been typed since the last line was sent off. */
  get #begunKeys(): string {
    const keys = this.#command.split(LINE_END).at(-1)!;
    return keys.length > MAX_COMMAND_LENGTH ? `\0${keys.slice(1)}` : keys;
  }

  get begun(): BegunLine {
    return { keys: this.hasPendingText ? this.#begunKeys : '', isContinued: this.isContinued };
  }

  /**
   * Whether the keys alone tell that somebody is in the middle of a line. Then the tab's own shell is asked nothing: that would
   * end a search or a list, and whatever else goes on from one key to the next.
   */
  isSurelyBegun(isWindows: boolean): boolean {
    const keys = this.#keysAtPrompt;
    // There Escape empties the line.
    const isDropped = this.isEscaped && isWindows;
    if ((leaveText(keys) && !isDropped) || (recallCommand(keys) && this.#shell.lines)) return true;
    const isTypedHere = () => !this.#ring.contentFrom(this.#typedAtOffset).includes(END_OF_FULL_SCREEN);
    return this.hasPendingText && areHalfTyped(this.#begunKeys) && isTypedHere();
  }

  #behindPrompt(text: string): string {
    const start = this.knownPrompt ? text.lastIndexOf(this.knownPrompt) : -1;
    if (start >= 0) return text.slice(start + this.knownPrompt.length);
    // It may have changed, with the time or what a program has done.
    return SHELL_PROMPT_END.test(text) ? '' : withoutPrompt(text);
  }

  /**
   * What the screen shows behind the prompt; empty where the command has further lines. Of what it does not show nobody is
   * told, since that may be a password.
   */
  get begunText(): string {
    if (this.isContinued) return '';
    return this.#behindPrompt(this.#screen.lineBeforeCursor + this.#screen.textBehindCursor).trim();
  }

  /** Whether the text before the cursor ends as a shell's prompt does. */
  get isAtShellPrompt(): boolean {
    return SHELL_PROMPT_END.test(this.#screen.textBeforeCursor);
  }

  /** Whether an unknown shell looks like bash, as after `sudo -i` or `ssh`. */
  get isAtBashPrompt(): boolean {
    return BASH_PROMPT_END.test(this.#screen.textBeforeCursor);
  }

  /** Whether a line editor such as that of fish stands on a further line of a command, or has drawn no prompt. */
  get isBelowPrompt(): boolean {
    const { isEditingLine, signs, textBeforeCursor } = this.#screen;
    return (isEditingLine || signs.isAtMarkedPrompt) && textBeforeCursor.trim() === '';
  }

  /** Whether a shell may wait for another key, as behind Escape, or drop the next one, as bash does behind an interrupt. */
  get mayTakeKey(): boolean {
    return KEY_BEFORE_ANOTHER.test(this.#lastKeys);
  }

  /** Whether somebody has cancelled a line, and has typed nothing since. */
  get isCancelled(): boolean {
    return this.#lastKeys.endsWith('\x03');
  }

  /** Whether such a shell may drop the first letter of the next line, as bash does for an interrupt that came too late. */
  get mayLoseLetter(): boolean {
    return this.isCancelled && BASH_PROMPT_END.test(this.#textBeforeInterrupt);
  }

  /** Bash may have shown the interrupt and gone back to the beginning of the line, to draw the prompt at the next key. */
  get #textBeforeInterrupt(): string {
    const { cursorLine, cursorColumn, textBeforeCursor } = this.#screen;
    const shown = cursorColumn > 0 ? textBeforeCursor : this.#screen.textBetween(cursorLine, cursorLine);
    return shown.replace(/\^C$/, '');
  }

  /** Whether a shell waits for the rest of a command, so that the next line would become part of it. */
  get isContinued(): boolean {
    if (this.#shell.isPrompting && !this.#shell.mayReadAhead) return false;
    // Over a slow line the keys tell it long before the screen does.
    if (ESCAPED_RETURN.test(this.#lastKeys)) return true;
    const text = this.#screen.textBeforeCursor;
    // The system may go on with a statement of its own.
    if (this.#command !== '' && isStatementOpen(this.knownPrompt, text)) return true;
    return CONTINUATION_PROMPT.test(text) && (this.#shell.holdsLine || this.#isCommandBegun(text));
  }

  /** Interpreters prompt in the same way, but the first time only after a whole command. */
  #isCommandBegun(prompt: string): boolean {
    if (this.knownPrompt && prompt.startsWith(this.knownPrompt)) return false;
    const command = this.#command.trimEnd();
    const isUnknown = EDITING_KEY.test(command) || command.length > MAX_COMMAND_LENGTH;
    return isUnknown || HERE_DOCUMENT.test(command) || !isWhole(command);
  }

  /** How long it takes at least until whoever is in the middle of a line has paused. */
  get pausesInMs(): number {
    if (this.hasPendingText) return leftOf(LINE_PAUSE_MS, this.#typedAtMs);
    return this.isCancelled ? leftOf(INTERRUPT_PAUSE_MS, this.#typedAtMs) : 0;
  }

  /** How long a shell may still be reading the terminal's last report. */
  get readsReportForMs(): number {
    return leftOf(REPORT_PAUSE_MS, this.#reportedAtMs);
  }

  /** Takes note of what the terminal answers to a program. */
  noteAnswer(answer: string): void {
    this.mayHoldAnswer = true;
    if (!CURSOR_REPORT.test(answer)) return;
    this.#reportedAtMs = Date.now();
    this.mayReadReport = true;
  }

  /** Takes note of input; answers whether it sends a line off or cancels one. */
  noteInput(input: string): boolean {
    const typed = input.replace(TERMINAL_REPLY, '');
    const keys = typed.replace(PASTE, 'pasted');
    if (!keys) return false;
    if (!this.hasPendingText) {
      const isAtPrompt = this.learnPrompt();
      if (isAtPrompt && !this.isContinued) this.#command = '';
      // Behind a line that has just been sent off, the old prompt still stands there.
      this.#isBegunAtPrompt = isAtPrompt && !this.#screen.signs.isOnSentLine;
    }
    this.#command = (this.#command + typed.replace(PASTE_MARK, '')).slice(-MAX_COMMAND_LENGTH - 1);
    const keysAtPrompt = this.#shell.isPrompting ? this.#keysAtPrompt + typed.replace(PASTE_MARK, '') : '';
    this.#keysAtPrompt = keysAtPrompt.split(LINE_END).at(-1)!.slice(-MAX_COMMAND_LENGTH);
    this.#typedAtOffset = this.#ring.offset;
    this.#lastKeys = (this.#lastKeys + keys).slice(-3);
    this.#typedAtMs = Date.now();
    this.inputs++;
    this.isAwaited = false;
    const lineEnds = keys.match(LINE_END) ?? [];
    const endsLine = lineEnds.length > 0;
    if (SENDING_KEY.test(keys) && (this.hasPendingText || /[^\r\n]/.test(keys))) {
      this.sentLines++;
      const { isEditingLine, isAlternate } = this.#screen;
      if (this.#isBegunAtPrompt || (isEditingLine && !isAlternate)) this.#isReadAtPrompt();
    }
    if (endsLine) this.#isBegunAtPrompt = false;
    this.isEscaped = (this.isEscaped && !endsLine) || ESCAPE.test(keys.split(LINE_END).at(-1)!);
    this.hasPendingText = !/[\r\n\x03]$/.test(keys);
    this.#shell.typed(lineEnds);
    return endsLine;
  }

  #isReadAtPrompt(): void {
    if (!this.#shell.isPrompting && !this.#shell.holdsLine) this.isReadElsewhere = true;
  }

  /** Learns the prompt behind which somebody is about to type; answers whether there is one. */
  learnPrompt(): boolean {
    const { isEditingLine, lineBeforeCursor, signs } = this.#screen;
    // Prompts may end in anything, but the shell may also have put a text behind one.
    const isAwaited = this.knownPrompt === '' || this.#shell.isPrompting;
    const isNew = isAwaited && isEditingLine && !signs.isOnSentLine && lineBeforeCursor !== '';
    const isAtPrompt = isNew || this.isPromptAlone || this.prompt !== undefined;
    if (isAtPrompt && !this.isContinued)
      this.knownPrompt = lineBeforeCursor.slice(findPrompt(lineBeforeCursor, this.knownPrompt)?.start);
    return isAtPrompt;
  }

  /** The tab's own shell runs what has been typed. What follows goes to a program. */
  commandBegins(): void {
    this.#command = this.#begunKeys;
  }

  /** The tab's own shell prompts anew, perhaps behind a key that sends a line off like Enter, such as Alt-# in bash. */
  promptBegins(): void {
    this.#keysAtPrompt = '';
    this.isReadElsewhere = false;
  }

  /** The system has typed a whole command. */
  commandTyped(): void {
    this.#isReadAtPrompt();
    this.hasPendingText = false;
    this.mayHoldAnswer = false;
    this.isAwaited = false;
    this.isEscaped = false;
    this.#lastKeys = '\n';
    this.#command = '';
    this.#keysAtPrompt = '';
  }

  sessionStarted(): void {
    this.hasPendingText = false;
    this.isReadElsewhere = false;
    this.isAwaited = false;
    this.isEscaped = false;
    this.#lastKeys = '';
    this.#command = '';
    this.#keysAtPrompt = '';
    this.knownPrompt = '';
  }
}

/** What is left of a pause that began then. A clock that was set back meanwhile ends it. */
function leftOf(pauseMs: number, beganAtMs: number): number {
  const passedMs = Date.now() - beganAtMs;
  return passedMs < 0 ? 0 : Math.max(0, pauseMs - passedMs);
}
