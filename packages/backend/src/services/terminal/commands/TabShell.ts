import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import type { TerminalBackend } from '../TerminalBackend.ts';
import { CommandLine } from './CommandLine.ts';
import { ShellState } from './ShellState.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { typeCommand } from './typedCommand.ts';

/** How long a command waits for a shell that is still running its start files. */
const START_UP_LIMIT_MS = 30_000;
/** How long a command waits for the prompt of a shell that may be busy with something else. */
const PROMPT_LIMIT_MS = 500;
/** The same for a shell without reports: a command typed before its prompt has nothing to tell its end by. */
const SILENT_PROMPT_LIMIT_MS = 5000;
/** How long a prompt may take to come that is drawn in several parts. */
const PROMPT_PARTS_MS = 100;
/** How often the line is cleared again when somebody goes on typing. */
const MAX_CLEARINGS = 5;
/** How long a shell may take to answer keys that clear its line. */
const CLEAR_LIMIT_MS = 5000;
/** How long a command waits behind lines that the running program may leave to the shell, or may read itself. */
const TYPED_AHEAD_LIMIT_MS = 30_000;
/** How long a command waits for a screen that has much to show. */
const SHOWN_LIMIT_MS = 5000;

const CUT_TO_START = '\x15';
/** With Ctrl-E before it: the line is empty, and Ctrl-Y brings it back. */
const CUT_LINE = `\x05${CUT_TO_START}`;

/** zsh cuts a text of several lines one line at a time. */
const MAX_RECALLED_LINES = 100;

const LINE_IS_CONTINUED =
  'The shell waits for the rest of a command that somebody has begun to type, and would take this one as part of it. Finish that command or cancel it with Ctrl-C first.';

const LINE_IS_NOT_CLEARED =
  'The command line holds other text, and the shell has not cleared it. Nothing was run; try again.';

/** What is known of the shell in a tab, and how a command is typed into it on an empty line. */
export class TabShell {
  readonly state = new ShellState();
  readonly line: CommandLine;
  readonly #record: Readonly<TerminalRecord>;
  readonly #backend: TerminalBackend;
  readonly #screen: HeadlessScreen;
  readonly #ring: RingBufferView;
  /** Whether the tab has a shell or connection now. */
  #hasSession = false;
  /** Whether a command has been typed into it. */
  #isTried = false;
  /** Whether the last one went to the prompt of a shell without reports. */
  #wasAtSilentPrompt = false;
  #lineTakenBack = Promise.resolve();

  constructor(
    record: Readonly<TerminalRecord>,
    backend: TerminalBackend,
    screen: HeadlessScreen,
    ring: RingBufferView,
  ) {
    this.#record = record;
    this.#backend = backend;
    this.#screen = screen;
    this.#ring = ring;
    this.line = new CommandLine(screen, this.state);
  }

  /** Whether the shell was started so that it reports its commands. */
  get hasIntegration(): boolean {
    return this.#backend.hasShellIntegration?.(this.#record.ptyId) === true;
  }

  get isWindows(): boolean {
    return this.#record.remoteOs === 'windows';
  }

  get isPosix(): boolean {
    if (this.isWindows) return false;
    return this.state.hasPrompted || this.#backend.isPosixShell?.(this.#record.ptyId) === true;
  }

  started(): void {
    this.#hasSession = true;
    this.#isTried = false;
    this.state.sessionStarted();
    this.line.sessionStarted();
  }

  ended(): void {
    this.#hasSession = false;
    this.#screen.leaveLineEditor();
  }

  /** Resolves when a command can be typed. Fails when it would become part of an unfinished one. */
  async prepare(signal: AbortSignal): Promise<void> {
    await this.#lineTakenBack;
    for (let clearings = 0; clearings < MAX_CLEARINGS; clearings++) {
      await this.#listens(signal);
      // What follows are keys of bash and zsh.
      if (this.isWindows) return;
      if (!this.#isTried) await this.#promptIsDrawn(signal);
      await this.#clearLine(signal);
      await this.#takeInterrupt(signal);
      // Somebody may have typed meanwhile.
      if ((!this.line.hasPendingText && this.state.isSettled) || signal.aborted) return;
    }
    throw new Error(LINE_IS_NOT_CLEARED);
  }

  /**
   * Types a command and sends the line off. `onNextPrompt` is called when a shell without reports asks for another line:
   * it has dealt with this one, and nobody tells how that went.
   */
  type(command: TrackedCommand, onNextPrompt: () => void): void {
    const { state, line, isWindows } = this;
    const screen = this.#screen;
    const { keys, wireCommand, isGroup } = typeCommand(command.task.command, {
      takesPaste: screen.isEditingLine,
      isPosixShell: this.isPosix,
      isShellPrompt: line.isAtShellPrompt,
    });
    const isTakenNext = state.isPrompting;
    // Away from the shell's prompt another program may read the line, and the next report would be of that program.
    const isElsewhere = state.hasPrompted && !isTakenNext && !isWindows;
    const isOwnPrompt = !isElsewhere && !screen.isForeignPrompt;
    const hasReports = isWindows || ((state.hasPrompted || this.hasIntegration) && isOwnPrompt);
    const onForeignPrompt = hasReports ? undefined : onNextPrompt;
    const capture = screen.captureNextLine({ isGroup, isTakenNext, onForeignPrompt });
    const reportsAcceptance = isElsewhere
      ? !line.isAtPlainPrompt
      : isTakenNext
        ? screen.isEditingLine
        : screen.hasLineEditor;
    command.typed(wireCommand, capture, reportsAcceptance);
    command.followsInterrupt = line.mayLoseLetter;

    this.#isTried = true;
    this.#wasAtSilentPrompt =
      !isTakenNext && (screen.isEditingLine ? screen.cursorColumn > 0 : line.prompt !== undefined);
    const spareLetter = command.followsInterrupt && !isWindows ? ' ' : '';
    line.noteInput('\n');
    this.#backend.write(this.#record.ptyId, spareLetter + keys + (isWindows ? '\r' : '\n'));
  }

  interrupt(): void {
    this.line.noteInput('\x03');
    this.#backend.write(this.#record.ptyId, '\x03');
  }

  /**
   * Takes a command off the line of a shell that has not run it, such as fish. An interrupt would also end what the shell
   * asks for its prompt, which then stays empty.
   */
  takeBack(wireCommand: string, prompt: string): void {
    const screen = this.#screen;
    const isTakenBack = () => screen.textBeforeCursor === prompt || this.line.prompt !== undefined;
    // It takes one key to empty a line, and one to join it with the line above.
    this.#backend.write(this.#record.ptyId, CUT_TO_START.repeat(2 * wireCommand.split('\n').length + 1));
    this.#lineTakenBack = screen.until(isTakenBack, SILENT_PROMPT_LIMIT_MS);
  }

  /** Both bash and zsh may put an interrupt off until the next key, which must not be one of a command. */
  wakeLineEditor(): void {
    this.#backend.write(this.#record.ptyId, CUT_LINE);
  }

  /** Waits for the tab's own shell to prompt; false when something else is known to read the next line still. */
  async untilOwnPrompt(limitMs: number, signal?: AbortSignal): Promise<boolean> {
    const { state } = this;
    const isTaken = () => this.#hasSession && state.hasPrompted && !this.isWindows && !state.isPrompting;
    await this.#screen.until(() => !isTaken(), limitMs, signal);
    return !isTaken();
  }

  /** What is typed while a shell starts or runs something else is echoed twice, or read by the wrong program. */
  async #listens(signal: AbortSignal): Promise<void> {
    const { state } = this;
    const screen = this.#screen;
    // A start file may hand over to another shell, which reports nothing but edits lines all the same.
    const hasStarted = () =>
      this.#hasSession &&
      (state.hasPrompted || this.#isTried || screen.isEditingLine || !this.hasIntegration);
    await screen.until(hasStarted, START_UP_LIMIT_MS, signal);
    // Where the prompt itself reports, the line editor is there first.
    if (this.hasIntegration && !this.#isTried)
      await screen.until(() => state.hasPrompted, PROMPT_LIMIT_MS, signal);
    await this.#settle(signal);
    await this.#typedAheadIsRead(signal);
    if (!this.#mayHaveLineEditor) await this.#promptIsShown(signal);
    if (this.#mayHaveLineEditor) await this.#lineIsEdited(signal);
    // On a screen that lags behind the reports, half a prompt would pass for a whole one, and the end of the line before
    // for that of the command's.
    await screen.until(() => screen.isCurrent, SHOWN_LIMIT_MS, signal);
  }

  /** A line typed while a silent program runs is the shell's next one, and its end would pass for the command's. */
  async #typedAheadIsRead(signal: AbortSignal): Promise<void> {
    const { state } = this;
    const screen = this.#screen;
    const isAhead = () =>
      screen.hasLineEditor &&
      !screen.isEditingLine &&
      screen.holdsTypedLines &&
      screen.cursorColumn === 0 &&
      !state.isPrompting;
    await screen.until(() => !isAhead(), TYPED_AHEAD_LIMIT_MS, signal);
  }

  /** Right after its first report a shell may not have shown yet that it has a line editor. */
  get #mayHaveLineEditor(): boolean {
    return this.#screen.hasLineEditor || (this.state.hasPrompted && !this.#isTried);
  }

  /** Waits for the prompt of a shell that has no line editor, or has not begun with it. */
  async #promptIsShown(signal: AbortSignal): Promise<void> {
    const { state, line, isPosix } = this;
    const screen = this.#screen;
    // One like tcsh prompts before its first command too. A serial line may be silent until it is sent something.
    const isOtherShell = !this.isWindows && this.#record.type !== 'serial';
    if (!state.hasPrompted && !isPosix && (this.#isTried || !isOtherShell)) return;
    const showsPrompt = () => (state.isPrompting ? screen.cursorColumn > 0 : line.prompt !== undefined);
    const isExpected = this.#wasAtSilentPrompt || (!state.hasPrompted && !this.#isTried && isPosix);
    await screen.until(() => showsPrompt() || screen.hasLineEditor, promptLimitMs(isExpected), signal);
  }

  async #lineIsEdited(signal: AbortSignal): Promise<void> {
    const screen = this.#screen;
    await screen.untilEditingLine(PROMPT_LIMIT_MS, signal);
    if (this.state.isPrompting) return;
    // Of a shell without reports only the prompt tells whether it has understood the command.
    const isExpected = this.#wasAtSilentPrompt || !this.#isTried;
    await screen.until(() => screen.cursorColumn > 0, promptLimitMs(isExpected), signal);
    await screen.until(() => this.line.prompt !== undefined, PROMPT_PARTS_MS, signal);
  }

  /** Waits for the effects of what has been typed, of which an interrupt could take the next command's first letter. */
  async #settle(signal: AbortSignal): Promise<void> {
    const { state, line } = this;
    if (state.isSettled || this.isWindows) return;
    if (state.isPrompting) this.wakeLineEditor();
    // A program with a prompt of its own, such as another shell, has outlived the interrupt.
    const isSettled = () => state.isSettled || (state.isRunning && line.prompt !== undefined);
    await this.#screen.until(isSettled, PROMPT_LIMIT_MS, signal);
    // The end of what somebody has sent off just now would pass for the end of the next command.
    if (!line.isContinued) await this.#screen.until(isSettled, state.beginsWithinMs, signal);
    state.settle();
  }

  /**
   * A shell without reports that holds an interrupt draws its prompt anew at the next key. If that were the command's,
   * the prompt would seem to tell of the command's end.
   */
  async #takeInterrupt(signal: AbortSignal): Promise<void> {
    const { state, line } = this;
    if (!line.mayLoseLetter || state.isPrompting || signal.aborted) return;
    const before = this.#ring.offset;
    this.wakeLineEditor();
    const hasAnswered = () => this.#ring.offset > before && line.isAtShellPrompt;
    await this.#screen.until(hasAnswered, PROMPT_LIMIT_MS, signal);
  }

  /** A line editor is switched on before it draws. Not awaited for every command, since a prompt may be empty. */
  async #promptIsDrawn(signal: AbortSignal): Promise<void> {
    const screen = this.#screen;
    if (this.state.isPrompting) await screen.until(() => screen.cursorColumn > 0, PROMPT_LIMIT_MS, signal);
  }

  /** What runs must be the command that was judged, never that command behind what somebody has left on the line. */
  async #clearLine(signal: AbortSignal): Promise<void> {
    const { state, line } = this;
    if (signal.aborted) return;
    if (line.isContinued) throw new Error(LINE_IS_CONTINUED);
    const isTyped = line.hasPendingText;
    await (isTyped ? this.#cutLine(signal) : this.#cutRecalledText(signal));
    if (state.isPrompting && (isTyped || line.mayHoldRecalledText) && !signal.aborted)
      await this.#cancelLine(signal);
  }

  /** Only Ctrl-C also ends a text of several lines, and works in every editing mode. */
  async #cancelLine(signal: AbortSignal): Promise<void> {
    // Bash loses an interrupt that comes just as it has finished with a key.
    const isCancelled =
      (await this.#interruptLine(signal)) || (!signal.aborted && (await this.#interruptLine(signal)));
    if (!isCancelled) throw new Error(LINE_IS_NOT_CLEARED);
    await this.#listens(signal);
    await this.#promptIsDrawn(signal);
    this.line.cleared();
  }

  /** Answers whether the shell has prompted anew. */
  async #interruptLine(signal: AbortSignal): Promise<boolean> {
    const { state } = this;
    this.interrupt();
    await this.#screen.until(() => state.isPrompting && state.isSettled, PROMPT_LIMIT_MS, signal);
    if (!state.isPrompting) this.wakeLineEditor();
    await this.#screen.until(() => state.isPrompting, CLEAR_LIMIT_MS, signal);
    return state.isPrompting;
  }

  /** Without Ctrl-C, since the line may be empty after all, and a command of the user about to begin. */
  async #cutRecalledText(signal: AbortSignal): Promise<void> {
    for (let lines = 0; this.line.mayHoldRecalledText && !signal.aborted; lines++) {
      if (lines === MAX_RECALLED_LINES) throw new Error(LINE_IS_NOT_CLEARED);
      if (!(await this.#cutLine(signal))) return;
    }
  }

  /** Answers whether that has taken text away. */
  async #cutLine(signal: AbortSignal): Promise<boolean> {
    const screen = this.#screen;
    const { cursorLine, cursorColumn } = screen;
    const before = this.#ring.offset;
    this.#backend.write(this.#record.ptyId, CUT_LINE);
    this.line.hasPendingText = false;
    await screen.until(() => this.#ring.offset > before, PROMPT_LIMIT_MS, signal);
    return screen.cursorLine === cursorLine
      ? screen.cursorColumn < cursorColumn
      : screen.cursorLine < cursorLine;
  }
}

function promptLimitMs(isExpected: boolean): number {
  return isExpected ? SILENT_PROMPT_LIMIT_MS : PROMPT_LIMIT_MS;
}
