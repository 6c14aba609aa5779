import { OTHER_LANGUAGE_PROMPT_END } from '../shell/prompts.ts';
import type { LineReader } from './LineReader.ts';
import {
  CUT_LINE,
  CUT_TO_START,
  LINE_IS_CONTINUED,
  LINE_IS_NOT_CLEARED,
  RefusedCommand,
  type TabLine,
} from './TabLine.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { typeCommand } from './typedCommand.ts';

/** How long a command waits for a prompt that may never come. */
const PROMPT_LIMIT_MS = 500;
/** The same where one is expected: a command typed before its prompt has nothing to tell its end by. */
const EXPECTED_PROMPT_LIMIT_MS = 5000;
/** How long a prompt may take to come that is drawn in several parts. */
const PROMPT_PARTS_MS = 100;
/** How long a command waits for a screen that has much to show. */
const SHOWN_LIMIT_MS = 5000;
/** How long after its prompt a shell may say that it edits a line. */
const LINE_EDITOR_MS = 500;
/** How often the line is cleared again when somebody goes on typing. */
const MAX_CLEARINGS = 5;

/** In a line editor like vi, whatever it does: takes the line away and goes back to typing. Others clear what it leaves. */
const LEAVE_COMMAND_MODE = '\x1bddi';

/** Types commands for a line editor or plain reader that reports nothing: only the screen tells what it does. */
export class ForeignLine {
  readonly #tab: TabLine;
  /** Whether a command has been typed here. */
  #isTried = false;
  /** Whether the last one went to a prompt. */
  #wasAtPrompt = false;
  #lineTakenBack = Promise.resolve();

  constructor(tab: TabLine) {
    this.#tab = tab;
  }

  sessionStarted(): void {
    this.#isTried = false;
  }

  get #isPosixShell(): boolean {
    const { state, backend, record, screen } = this.#tab;
    const mayBeOne = state.hasPrompted || backend.isPosixShell?.(record.ptyId) === true;
    return mayBeOne && !OTHER_LANGUAGE_PROMPT_END.test(screen.textBeforeCursor);
  }

  /** Waits until the reader has shown its prompt, and empties its line. */
  async prepare(reader: LineReader, signal: AbortSignal): Promise<void> {
    const { line } = this.#tab;
    await this.#lineTakenBack;
    for (let clearings = 0; clearings < MAX_CLEARINGS; clearings++) {
      await this.#promptIsShown(reader, signal);
      if (line.isContinued) throw new RefusedCommand(LINE_IS_CONTINUED);
      if (line.hasPendingText) await this.#cutLine(signal);
      await this.#takeInterrupt(signal);
      if (!line.hasPendingText || signal.aborted) return;
    }
    throw new RefusedCommand(LINE_IS_NOT_CLEARED);
  }

  async #promptIsShown(reader: LineReader, signal: AbortSignal): Promise<void> {
    const { screen, line, state, record } = this.#tab;
    const isPosixShell = this.#isPosixShell;
    // One like tcsh prompts before its first command too. A serial line may be silent until it is sent something.
    const mayPrompt = state.hasPrompted || isPosixShell || (!this.#isTried && record.type !== 'serial');
    if (reader === 'plain reader' && mayPrompt) {
      const isFirstPrompt = !state.hasPrompted && !this.#isTried && isPosixShell;
      const limitMs = promptLimitMs(this.#wasAtPrompt || screen.isOnSentLine || isFirstPrompt);
      const isShown = () => line.prompt !== undefined || screen.isEditingLine;
      if (this.#wasAtPrompt && isPosixShell) {
        await screen.until(isShown, PROMPT_LIMIT_MS, signal);
        // A job in the background may have printed behind the prompt.
        if (!isShown() && !signal.aborted) this.#write('\n');
      }
      await screen.until(isShown, limitMs, signal);
    }
    if (state.isPrompting) return;
    if (screen.hasLineEditor)
      await screen.until(() => screen.isEditingLine, LINE_EDITOR_MS - screen.quietMs, signal);
    if (screen.isEditingLine) {
      const limitMs = promptLimitMs(this.#wasAtPrompt || !this.#isTried);
      await screen.untilEditingLine(limitMs, signal);
      await screen.until(() => screen.cursorColumn > 0, limitMs, signal);
      await screen.until(() => line.prompt !== undefined, PROMPT_PARTS_MS, signal);
    }
    // On a screen that lags behind, half a prompt would pass for a whole one.
    await screen.until(() => screen.isCurrent, SHOWN_LIMIT_MS, signal);
  }

  async #cutLine(signal: AbortSignal): Promise<void> {
    const { ring, screen, line } = this.#tab;
    const before = ring.offset;
    this.#write(line.isEscaped ? LEAVE_COMMAND_MODE + CUT_LINE : CUT_LINE);
    line.hasPendingText = false;
    line.isEscaped = false;
    await screen.until(() => ring.offset > before, PROMPT_LIMIT_MS, signal);
  }

  /**
   * A shell that holds an interrupt draws its prompt anew at the next key. If that were the command's, the prompt would
   * seem to tell of the command's end.
   */
  async #takeInterrupt(signal: AbortSignal): Promise<void> {
    const { ring, screen, line } = this.#tab;
    if (!line.mayLoseLetter || signal.aborted) return;
    const before = ring.offset;
    this.#write(CUT_LINE);
    await screen.until(() => ring.offset > before && line.isAtBashPrompt, PROMPT_LIMIT_MS, signal);
  }

  /** `onNextPrompt` is called when a line editor awaits another line: it has dealt with this one. */
  type(command: TrackedCommand, reader: LineReader, onNextPrompt: () => void): void {
    const { screen, line } = this.#tab;
    const { keys, wireCommand } = typeCommand(command.task.command, {
      takesPaste: screen.isEditingLine,
      isPosixShell: this.#isPosixShell,
      isShellPrompt: line.isAtBashPrompt,
    });
    command.typed(reader, wireCommand, screen.captureNextLine(onNextPrompt));
    command.followsInterrupt = line.mayLoseLetter;
    this.#isTried = true;
    this.#wasAtPrompt = screen.isEditingLine ? screen.cursorColumn > 0 : line.prompt !== undefined;
    line.commandTyped();
    if (reader === 'line editor') screen.noteInput('\n');
    this.#write(`${command.followsInterrupt ? ' ' : ''}${keys}\n`);
  }

  /**
   * Takes a command off the line of a shell that has not run it, such as fish. An interrupt would also end what the shell
   * asks for its prompt, which then stays empty.
   */
  takeBack(wireCommand: string, prompt: string): void {
    const { screen, line } = this.#tab;
    const isTakenBack = () => screen.textBeforeCursor === prompt || line.prompt !== undefined;
    screen.linesAreTakenBack();
    // It takes one key to empty a line, and one to join it with the line above.
    this.#write(CUT_TO_START.repeat(2 * wireCommand.split('\n').length + 1));
    this.#lineTakenBack = screen.until(isTakenBack, EXPECTED_PROMPT_LIMIT_MS);
  }

  #write(keys: string): void {
    const { backend, record } = this.#tab;
    backend.write(record.ptyId, keys);
  }
}

function promptLimitMs(isExpected: boolean): number {
  return isExpected ? EXPECTED_PROMPT_LIMIT_MS : PROMPT_LIMIT_MS;
}
