import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import { DEVICE_PROMPT } from '../shell/prompts.ts';
import { waitsForAnswer } from '../shell/question.ts';
import { type CommandOutput, wholeOutput } from './commandOutput.ts';
import { WAIT_LIMIT_MS } from './commandWait.ts';
import { findPrompt, SHORT_PROMPT_LENGTH } from './findPrompt.ts';
import type { LineReader } from './LineReader.ts';
import type { TabShell } from './TabShell.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { isRefusedByCsh, noteShWithinCsh } from './typeForCsh.ts';

/** How long the prompt must stand behind a command before it counts as the end of that. */
const PROMPT_QUIET_MS = 250;
const LOOK_INTERVAL_MS = 50;

/** The same of what only looks like the prompt of a device, or like a question or a pager that waits. */
const GUESS_QUIET_MS = 800;

/** The same where a shell that reports its commands has begun one: a program may show the like, and goes on sooner. */
const SILENT_PROMPT_MS = 3000;

/** How long a shell may take to prompt after Ctrl-C. */
const INTERRUPT_MS = 800;

/** Those for the further lines of a command, which may stand before the prompt where the terminal has echoed them earlier. */
const SECOND_PROMPTS = /^(?:> )+/;

/** How long fish must have left a command on its line that it takes for the beginning of a longer one. */
const HELD_LINE_MS = 1500;
const SH_BLOCK_END = /[;\n]\s*(?:done|fi)\b/;

const FOREIGN_BLOCK =
  'Error: The shell of this tab does not know the loops and conditions of sh, and waited for the rest of this one. Nothing was run.';

const OPEN_COMMAND =
  'Error: The shell of this tab waited for the rest of this command: a quote or bracket in it is open, or it is written for another shell. Nothing was run.';

type Finish = (command: TrackedCommand, output?: CommandOutput) => void;

/** Where a command was typed. */
interface TypedPrompt {
  text: string;
  line: number;
}

/** Tells by the screen that a command has ended where no shell reports it. */
export class UnreportedEnds {
  readonly #shell: TabShell;
  readonly #screen: HeadlessScreen;
  readonly #ring: RingBufferView;
  readonly #finish: Finish;
  /** Where the command that is watched was typed. */
  #typedAt: TypedPrompt | undefined;
  /** When the machine may be asked again who has the keys. */
  #asksAtMs = 0;
  #look: NodeJS.Timeout | undefined;

  constructor(shell: TabShell, screen: HeadlessScreen, ring: RingBufferView, finish: Finish) {
    this.#shell = shell;
    this.#screen = screen;
    this.#ring = ring;
    this.#finish = finish;
  }

  /** Watches a command that has just been typed for that reader. */
  watch(command: TrackedCommand, reader: LineReader): void {
    const limit = setTimeout(() => this.outlastedWait(command), WAIT_LIMIT_MS).unref();
    command.ended.addEventListener('abort', () => {
      clearTimeout(limit);
      this.#typedAt = undefined;
    });
    if (reader === 'line editor' || reader === 'plain reader') this.#awaitPrompt(command);
    else if (reader === 'own shell') this.#awaitSilentPrompt(command);
  }

  /**
   * The tab's own shell prompts without a report once a command has taken its hooks away or put another shell in its
   * place, and so does a shell within it, as after `ssh` or `docker exec`.
   */
  #awaitSilentPrompt(command: TrackedCommand): void {
    const { lineBeforeCursor: text, cursorLine: line } = this.#screen;
    this.#whileQuiet(command, (quietMs) => {
      if (quietMs > SILENT_PROMPT_MS && this.#isAtShellPrompt(command, { text, line }))
        this.#finishAtPrompt(command, text);
    });
  }

  #isAtShellPrompt({ isAccepted }: TrackedCommand, { text, line }: TypedPrompt): boolean {
    const { state, reader, line: commandLine } = this.#shell;
    const { lineBeforeCursor, cursorLine } = this.#screen;
    // Bash before 4.4 does not say that it has begun, and the prompt may be the one at which the command was typed.
    const hasBegun = state.isRunning && (isAccepted || cursorLine > line);
    const isKnown = text !== '' && lineBeforeCursor.endsWith(text);
    return hasBegun && reader !== 'program' && (isKnown || commandLine.isAtShellPrompt);
  }

  /** The command has ended when the prompt at which it was typed stands there again, and nothing follows. */
  #awaitPrompt(command: TrackedCommand): void {
    const prompt = { text: this.#shell.line.knownPrompt, line: this.#screen.cursorLine };
    this.#typedAt = prompt;
    this.#whileQuiet(command, (quietMs) => this.#endIfPrompting(command, prompt, quietMs));
  }

  /** Looks again and again while nothing follows what has been shown since the command was typed. */
  #whileQuiet(command: TrackedCommand, act: (quietMs: number) => void): void {
    const typedAt = this.#ring.offset;
    // The shell may not have taken the command at first.
    clearInterval(this.#look);
    const look = setInterval(() => {
      const { quietMs } = this.#screen;
      if (this.#ring.offset > typedAt && quietMs >= PROMPT_QUIET_MS) act(quietMs);
    }, LOOK_INTERVAL_MS).unref();
    this.#look = look;
    command.ended.addEventListener('abort', () => clearInterval(look));
  }

  #endIfPrompting(command: TrackedCommand, prompt: TypedPrompt, quietMs: number): void {
    const { wireCommand } = command.task;
    if (quietMs > HELD_LINE_MS && this.#isHeld(command)) {
      const isBlock = SH_BLOCK_END.test(command.task.command);
      this.#finish(command, wholeOutput(isBlock ? FOREIGN_BLOCK : OPEN_COMMAND));
      this.#shell.foreign.takeBack(wireCommand, prompt.text);
    } else if (this.#isGivenBack(wireCommand, prompt)) {
      command.promptShown(wireCommand.split('\n').length, 0);
      this.#finish(command);
      this.#shell.foreign.takeBack(wireCommand, prompt.text);
    } else if (quietMs > GUESS_QUIET_MS && this.#isTypedBehindPrompt(wireCommand)) {
      command.promptShown(1, 0);
      this.#finish(command);
    } else if (quietMs > GUESS_QUIET_MS && this.#waitsForAnswer(command)) {
      this.#finish(command);
    } else {
      void this.#endAtPrompt(command, prompt, quietMs);
      if (quietMs > SILENT_PROMPT_MS && !command.ended.aborted) void this.#endAboveCursor(command, prompt);
    }
  }

  /** Whether a text that somebody has typed meanwhile stands behind a new prompt, as in tmux, whose processes tell nothing. */
  #isTypedBehindPrompt(wireCommand: string): boolean {
    const { isAlternate, lineBeforeCursor, signs } = this.#screen;
    const isNewLine = !signs.isOnSentLine && !lineBeforeCursor.includes(wireCommand.split('\n').at(-1)!);
    return isAlternate && this.#shell.line.isBegun && isNewLine;
  }

  #waitsForAnswer({ returnsToPrompt }: TrackedCommand): boolean {
    return !returnsToPrompt && waitsForAnswer(this.#screen.textAtCursor);
  }

  /**
   * What an earlier command has left in the background may print behind the prompt, which then is not drawn anew. So does a
   * device with its messages, and nobody can say of it who has the keys.
   */
  async #endAboveCursor(command: TrackedCommand, { text, line }: TypedPrompt): Promise<void> {
    const { cursorLine } = this.#screen;
    const textOf = (row: number) => this.#screen.textBetween(row, row);
    const isOfDevice = (row: number) =>
      DEVICE_PROMPT.test(textOf(row)) && findPrompt(textOf(row), text) !== undefined;
    let row = cursorLine;
    while (row > line && !textOf(row).includes(text) && !isOfDevice(row)) row--;
    if (row === line || !(isOfDevice(row) || (await this.#isReadByShell(command)))) return;
    command.promptShown(cursorLine - row + 1, Math.max(0, textOf(row).lastIndexOf(text)));
    this.#finishAwaited(command);
  }

  /** Whether a shell is known to have the keys, and nothing has come meanwhile. It is asked only now and then. */
  async #isReadByShell({ ended }: TrackedCommand): Promise<boolean> {
    if (performance.now() < this.#asksAtMs) return false;
    this.#asksAtMs = Number.POSITIVE_INFINITY;
    const { offset } = this.#ring;
    const isRead = await this.#shell.isReadByShell();
    this.#asksAtMs = performance.now() + GUESS_QUIET_MS;
    return isRead && offset === this.#ring.offset && !ended.aborted;
  }

  /** Whether a device has yet to read some of the lines that it was sent at once: it prompts for each. */
  #hasLinesLeft({ task, reader }: TrackedCommand, { line }: TypedPrompt): boolean {
    const lines = task.wireCommand.trimEnd().split('\n');
    const isPasted = this.#screen.isEditingLine;
    if (reader !== 'plain reader' || isPasted || lines.length === 1 || task.wireCommand !== task.command)
      return false;
    return !this.#screen.textBetween(line, this.#screen.cursorLine).includes(lines.at(-1)!.trim());
  }

  async #endAtPrompt(command: TrackedCommand, prompt: TypedPrompt, quietMs = 0): Promise<void> {
    const { text } = prompt;
    const now = this.#shell.line.prompt;
    if (quietMs < SILENT_PROMPT_MS && this.#hasLinesLeft(command, prompt)) return;
    // The command may have left an interpreter, or begun a shell.
    const { isEditingLine, isAlternate } = this.#screen;
    const isOtherShell = command.reader === 'plain reader' && isEditingLine && !isAlternate;
    const isCertain =
      isOtherShell || (now !== undefined && (isSamePrompt(text, now) || quietMs > SILENT_PROMPT_MS));
    const isGuessed = now !== undefined && text === '' && quietMs > GUESS_QUIET_MS;
    if (isCertain || isGuessed || (now !== undefined && (await this.#isReadByShell(command))))
      this.#finishAtPrompt(command, text);
  }

  /** What stands before the prompt on its line is output. */
  #finishAtPrompt(command: TrackedCommand, prompt: string): void {
    const { lineBeforeCursor, cursorColumn, columns } = this.#screen;
    const found = findPrompt(lineBeforeCursor, prompt);
    let column = cursorColumn - lineBeforeCursor.length + (found?.start ?? 0);
    let lines = 1;
    for (; column < 0; column += columns) lines++;
    command.promptShown(lines, column, found !== undefined && !found.isUnsure);
    if (isRefusedByCsh(command)) {
      this.#shell.foreign.typeForCsh(command);
      this.watch(command, 'plain reader');
    } else this.#finishAwaited(command);
  }

  #finishAwaited(command: TrackedCommand): void {
    this.#shell.line.isAwaited = true;
    const note = noteShWithinCsh(command);
    const result = note ? command.readOutput() : undefined;
    this.#finish(command, result && { ...result, output: `${result.output}\n${note}`.trimStart() });
  }

  /** Somebody is about to type. At a prompt that is not for the command any more, and hides that it has ended. */
  beforeInput(command: TrackedCommand): void {
    const prompt = this.#typedAt;
    if (prompt && this.#screen.cursorLine > prompt.line) void this.#endAtPrompt(command, prompt);
  }

  /** Whether the line editor goes on below the command, of which the next one would become a part. */
  #isHeld({ isAccepted, typedLine }: TrackedCommand): boolean {
    const { isAlternate, cursorLine } = this.#screen;
    return this.#shell.line.isBelowPrompt && !isAlternate && !isAccepted && cursorLine > typedLine;
  }

  /**
   * Whether the shell has put a command that it cannot read on a new line, to be corrected, as fish does. It indents
   * further lines, and may show something else at the right.
   */
  #isGivenBack(wireCommand: string, prompt: TypedPrompt): boolean {
    const { cursorLine, cursorColumn } = this.#screen;
    const typed = (prompt.text + wireCommand).split('\n');
    const shown = this.#screen.textBetween(prompt.line + 1, cursorLine, cursorColumn).split('\n');
    return (
      shown.length >= typed.length &&
      typed.every((line, index) => wordsOf(shown.at(index - typed.length)).startsWith(wordsOf(line)))
    );
  }

  /** The command has run longer than anybody waits for it. */
  outlastedWait(command: TrackedCommand): void {
    if (!command.returnsToPrompt) this.#giveUpIfSilent(command);
  }

  /** Looks after a command that has been sent Ctrl-C, which may also have kept the shell from running it. */
  afterInterrupt(command: TrackedCommand): void {
    setTimeout(async () => {
      this.#giveUpIfSilent(command);
      if (command.ended.aborted || command.isAccepted || command.reader !== 'own shell') return;
      const isDropped = await this.#shell.own.wake(command.ended);
      if (isDropped && !command.isAccepted) this.#finish(command, wholeOutput('^C'));
    }, INTERRUPT_MS).unref();
  }

  /** A command whose end nobody will report would keep its tab busy for ever. */
  #giveUpIfSilent(command: TrackedCommand): void {
    if (!command.isTyped || command.task.completionTracking || command.ended.aborted) return;
    const { line, state, reader } = this.#shell;
    const asksForLine = line.prompt !== undefined || reader === 'line editor';
    const isReported = state.hasPrompted && command.isAccepted;
    if (command.reader === 'own shell' ? asksForLine && state.isRunning : !isReported || asksForLine)
      this.#finish(command);
  }
}

/** After an interrupt one more blank has been typed, of which the shell may show nothing. */
function wordsOf(line = ''): string {
  return `${line.trim().replace(/ +/g, ' ')} `;
}

/** Whether a line ends in the prompt seen before, perhaps for another directory. */
function isSamePrompt(before: string, now: string): boolean {
  const isShort = before.length <= SHORT_PROMPT_LENGTH;
  return isShort ? now.replace(SECOND_PROMPTS, '') === before : findPrompt(now, before) !== undefined;
}
