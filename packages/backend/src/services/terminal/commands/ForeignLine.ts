import {
  FISH_ROOT_PROMPT,
  POWERSHELL_PROMPT,
  SH_PROMPT,
  SH_PROMPT_END,
  WINDOWS_PROMPT,
} from '../shell/prompts.ts';
import { CHOOSER, READER_LIMIT_MS, type ShellActivity } from '../shellActivity.ts';
import type { LineReader } from './LineReader.ts';
import { BegunLineStands, CUT_LINE, RefusedCommand, refuseBusy, type TabLine } from './TabLine.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { meansElse, type TypedCommand, typeCommand, typeForPowerShell } from './typedCommand.ts';
import { typeForCsh } from './typeForCsh.ts';
import { typeForFish } from './typeForFish.ts';

/** How long a command waits for a prompt that may never come. */
const DOUBTFUL_PROMPT_LIMIT_MS = 500;
/** The same where one is expected: a command typed before its prompt has nothing to tell its end by. */
const EXPECTED_PROMPT_LIMIT_MS = 5000;
/** How long a prompt may take to come that is drawn in several parts. */
const PROMPT_PARTS_MS = 100;
/** How long a command waits for a screen that has much to show. */
const SHOWN_LIMIT_MS = 5000;
/** What a shell may take for a part of the terminal's report, one after the other. */
const MAX_LOST_LETTERS = 10;
/** How long after its prompt a shell may say that it edits a line. */
const LINE_EDITOR_MS = 500;

type Language = 'sh' | 'zsh' | 'csh' | 'maybe csh' | 'fish';

/** By the names of their programs. */
const LANGUAGES: readonly [RegExp, Language][] = [
  [/^(?:(?:r?ba|da|m?k|ya|a)?sh|ksh93)$/, 'sh'],
  [/^zsh$/, 'zsh'],
  [/^t?csh$/, 'csh'],
  [/^fish$/, 'fish'],
];
/**
 * What they send before each prompt, whatever that is. fish sets a colour that it ends at once, or says that it takes clicks. zsh
 * ends all attributes and clears what stands below. Of both a multiplexer hands on no more than how they end a line of output.
 */
const SIGNS: readonly [RegExp, Language][] = [
  [/\x1b\[30m\x1b\(B\x1b\[m|\x1b\]133;A;click_events|⏎\x1b\[K/, 'fish'],
  [/\x1b\[2[37]m\x1b\[24m\x1b\[J|(?:^|\n|\x1b\(B\x1b\[m) {20,}\x1b\[[\d;]*[HJr]/, 'zsh'],
];
/** What they send when a line runs. */
const LINE_RUNS = '\x1b[?2004l';
/** The end of the output, in which they are looked for. */
const SIGNS_LENGTH = 50_000;
/** Its prompt is that of csh. */
const TCL = /^(?:tclsh|wish)/;
/** By default tmux names in its bar what runs in the pane: late, and a script in place of the client within it. */
const ZSH_IN_BAR = /\d:(?:\S*\/)?-?zsh\*/;

/** The prompt of a router, or of zsh as root has it. */
const DOUBTFUL_PROMPT = /^[\w.-]*\w# $/;

const DOUBTFUL_READER =
  'Behind the terminal multiplexer of this tab a shell or a network device may read the command. To an interactive shell its "#" ' +
  'or "!" would mean something else than in a script. Nothing was run. Leave out comments and put "!" into single quotes, or ' +
  'type the line with write_stdin.';

/** By these, shells ask for a value with their own line editor. */
const ASKING_COMMAND = /\b(?:read|vared)\b/;

const DRAW_ANEW = '\x0c';

/** The end of what a terminal answers, as a shell shows it that has taken it for typed text: its kind, a place or a colour. */
const LEFT_ANSWER = /\d[cR]$|rgb:\S*$/;

/** Types commands for a line editor or plain reader that reports nothing: only the screen tells what it does. */
export class ForeignLine {
  readonly #tab: TabLine;
  /** Whether a command has been typed here. */
  #isTried = false;
  /** Whether the last one went to a prompt. */
  #wasAtPrompt = false;
  /** In whose form the command may be typed; others get it as it is. */
  #language: Language | undefined;
  #lineTakenBack = Promise.resolve();
  /** Whether the line editor has taken all lines that were sent to it. */
  #isLineTaken = true;

  constructor(tab: TabLine) {
    this.#tab = tab;
  }

  sessionStarted(): void {
    this.#isTried = false;
  }

  /**
   * The prompt "core1# " may be that of a router or of zsh, which the machine can tell where it is the tab's own. Fails where
   * it tells that no shell and no interpreter reads the line.
   */
  async #findLanguage(): Promise<Language | undefined> {
    const { state, backend, record, screen, line } = this.#tab;
    const prompt = line.learnPrompt() ? line.knownPrompt : screen.textBeforeCursor;
    if (SH_PROMPT.test(prompt)) return 'sh';
    // A device may end its session when it is asked.
    if (!state.hasPrompted && backend.isPosixShell?.(record.ptyId) === undefined)
      return this.#languageBySigns;
    const activity = await backend.getActivity?.(record.ptyId, READER_LIMIT_MS).catch(() => undefined);
    if (activity && this.#isReadByProgram(activity)) throw refuseBusy(this.#tab);
    if (activity?.shell) return find(LANGUAGES, activity.shell);
    if (TCL.test(activity?.reader ?? '')) return undefined;
    const isSh = state.language === 'sh' && SH_PROMPT_END.test(prompt) && !FISH_ROOT_PROMPT.test(prompt);
    return this.#languageBySigns ?? (isSh ? 'sh' : undefined);
  }

  get #languageBySigns(): Language | undefined {
    const { ring, screen } = this.#tab;
    if (!screen.isEditingLine) return undefined;
    const output = ring
      .contentFrom(ring.offset - SIGNS_LENGTH)
      .split(LINE_RUNS)
      .at(-1)!;
    return find(SIGNS, output);
  }

  #isReadByProgram({ hasKeys, shell, reader = '' }: ShellActivity): boolean {
    const { state, screen, line } = this.#tab;
    // Otherwise `exec` has put another shell in the place of the tab's own, which prompts.
    if (hasKeys) return state.isRunning && ASKING_COMMAND.test(screen.signs.runningLine);
    // Where nothing looks like a prompt, a program may run that shows nothing.
    const isPrompted = line.prompt !== undefined || line.isAwaited || screen.isEditingLine;
    return shell === undefined && (!isPrompted || CHOOSER.test(reader));
  }

  /** Waits until the reader has shown its prompt. Fails where its line is not known to be empty. */
  async prepare(reader: LineReader, signal: AbortSignal): Promise<void> {
    const { line, screen } = this.#tab;
    await this.#lineTakenBack;
    await this.#takeInterrupt(signal);
    await this.#dropAnswer(signal);
    await this.#promptIsShown(reader, signal);
    if (line.isCancelled && line.isBelowPrompt) await this.#drawPromptAnew(signal);
    // The tab's own shell may have come to its first prompt meanwhile.
    if (signal.aborted || this.#tab.state.isPrompting) return;
    if (!line.isUntouched || this.#isGivenBack || line.isContinued || line.isBelowPrompt)
      throw new BegunLineStands(line.begunText);
    this.#language = await this.#findLanguage();
    await screen.until(() => line.readsReportForMs === 0, line.readsReportForMs, signal);
    await this.#reportIsRead(signal);
  }

  /** On a busy machine no pause is long enough. A letter that is shown tells that the shell is past the report. */
  async #reportIsRead(signal: AbortSignal): Promise<void> {
    const { screen, line } = this.#tab;
    const prompt = screen.textBeforeCursor;
    const isAlone = () => screen.textBeforeCursor === prompt;
    if (!line.mayReadReport || screen.isEditingLine || line.prompt === undefined) return;
    for (let letter = 0; letter < MAX_LOST_LETTERS && isAlone() && !signal.aborted; letter++) {
      this.#tab.write(' ');
      await screen.until(() => !isAlone(), DOUBTFUL_PROMPT_LIMIT_MS, signal);
    }
    line.mayReadReport = false;
    // The blank harms nobody who has begun to type behind it.
    if (line.pausesInMs > 0) return;
    this.#tab.write(CUT_LINE);
    await screen.until(isAlone, DOUBTFUL_PROMPT_LIMIT_MS, signal);
  }

  /** Whether the last line that was sent stands there still, as fish leaves one that it cannot read. */
  get #isGivenBack(): boolean {
    const { line } = this.#tab;
    return !this.#isLineTaken && line.prompt === undefined && !line.isPromptAlone;
  }

  /**
   * An interrupt also ends what fish asks for its prompt, which then stays empty until something calls for another. sqlite3
   * hides the line that was cancelled, and has it still.
   */
  async #drawPromptAnew(signal: AbortSignal): Promise<void> {
    const { line, screen } = this.#tab;
    this.#tab.write(DRAW_ANEW);
    await screen.until(() => !line.isBelowPrompt, DOUBTFUL_PROMPT_LIMIT_MS, signal);
    line.hasPendingText = line.prompt === undefined && !line.isPromptAlone;
  }

  async #promptIsShown(reader: LineReader, signal: AbortSignal): Promise<void> {
    const { screen, line, state, record } = this.#tab;
    // A serial line may be silent until it is sent something.
    const mayPrompt = record.type !== 'serial' || line.knownPrompt !== '';
    if (reader === 'plain reader' && mayPrompt) {
      const isExpected = this.#wasAtPrompt || screen.signs.isOnSentLine || !this.#isTried;
      // A job in the background may have printed behind the prompt.
      const limitMs = promptLimitMs(isExpected && !line.isAwaited && !line.hasPendingText);
      await screen.until(() => line.prompt !== undefined || screen.isEditingLine, limitMs, signal);
    }
    this.#isLineTaken = true;
    if (state.isPrompting) return;
    // An interrupt may show nothing, as on an empty line of fish.
    await screen.until(() => !screen.signs.isOnSentLine, promptLimitMs(!line.isCancelled), signal);
    if (line.isCancelled) screen.signs.leaveSentLine();
    // On a screen that lags behind, an old prompt would pass for a new one.
    await screen.until(() => screen.isCurrent, SHOWN_LIMIT_MS, signal);
    if (screen.signs.hasLineEditor || screen.signs.isAtMarkedPrompt)
      await screen.until(() => screen.isEditingLine, LINE_EDITOR_MS - screen.quietMs, signal);
    if (screen.isEditingLine && !screen.isAlternate) {
      const limitMs = promptLimitMs(this.#wasAtPrompt || !this.#isTried);
      this.#isLineTaken = await screen.signs.untilEditingLine(limitMs, signal);
      await screen.until(() => screen.cursorColumn > 0, limitMs, signal);
      await screen.until(() => line.prompt !== undefined, PROMPT_PARTS_MS, signal);
    }
    // On a screen that lags behind, half a prompt would pass for a whole one.
    await screen.until(() => screen.isCurrent, SHOWN_LIMIT_MS, signal);
  }

  /**
   * A shell that holds an interrupt draws its prompt anew at the next key. If that were the command's, the prompt would
   * seem to tell of the command's end.
   */
  async #takeInterrupt(signal: AbortSignal): Promise<void> {
    const { ring, screen, line } = this.#tab;
    if (!line.mayLoseLetter || signal.aborted) return;
    const before = ring.offset;
    this.#tab.write(CUT_LINE);
    await screen.until(() => ring.offset > before && line.isAtBashPrompt, DOUBTFUL_PROMPT_LIMIT_MS, signal);
  }

  /** A program may have asked the terminal something and ended without the answer, as `cat` does with a binary file. */
  async #dropAnswer(signal: AbortSignal): Promise<void> {
    const { screen, line } = this.#tab;
    const holdsAnswer = () => LEFT_ANSWER.test(screen.textBeforeCursor);
    if (!line.mayHoldAnswer || line.hasPendingText || !holdsAnswer() || signal.aborted) return;
    this.#tab.write(CUT_LINE);
    await screen.until(() => !holdsAnswer(), DOUBTFUL_PROMPT_LIMIT_MS, signal);
  }

  /** `onNextPrompt` is called when a line editor awaits another line: it has dealt with this one. */
  type(command: TrackedCommand, reader: LineReader, onNextPrompt: (exitCode?: number) => void): void {
    const { screen, line } = this.#tab;
    const { keys, wireCommand } = this.#typed(command.task.command);
    const capture = screen.signs.captureNextLine(onNextPrompt);
    if (WINDOWS_PROMPT.test(screen.lineBeforeCursor)) capture.awaitsPainting(wireCommand);
    command.typed(reader, wireCommand, capture, screen.signs.isAtMarkedPrompt);
    command.followsInterrupt = line.mayLoseLetter;
    this.#isTried = true;
    this.#wasAtPrompt = line.learnPrompt();
    line.commandTyped();
    if (reader === 'line editor') screen.signs.noteInput('\n');
    else screen.signs.lineIsSent();
    this.#tab.write(`${command.followsInterrupt ? ' ' : ''}${keys}\r`);
  }

  /** What was taken for another shell has refused the command as csh does. */
  typeForCsh(command: TrackedCommand): void {
    this.#language = 'maybe csh';
    this.type(command, 'plain reader', () => {});
  }

  #typed(command: string): TypedCommand {
    const { screen, line } = this.#tab;
    const takesPaste = screen.isEditingLine;
    if (POWERSHELL_PROMPT.test(screen.lineBeforeCursor)) return typeForPowerShell(command);
    if (this.#language === 'fish') return typeForFish(command, takesPaste);
    if (this.#language === 'csh') return typeForCsh(command, true);
    if (this.#language === 'maybe csh') return typeForCsh(command, false);
    const mayBeZsh = () =>
      DOUBTFUL_PROMPT.test(screen.textBeforeCursor) || ZSH_IN_BAR.test(screen.lastRows(1)[0]!);
    const isDoubtful = takesPaste && screen.isAlternate && mayBeZsh();
    if (!this.#language && isDoubtful && meansElse(command)) throw new RefusedCommand(DOUBTFUL_READER);
    return typeCommand(command, {
      takesPaste,
      isPosixShell: this.#language !== undefined,
      isShellPrompt: line.isAtBashPrompt || this.#language === 'zsh',
    });
  }

  /**
   * Takes a command off the line of a shell that has not run it, such as fish. An interrupt would also end what the shell
   * asks for its prompt, which then stays empty.
   */
  takeBack(wireCommand: string, prompt: string): void {
    const { screen, line } = this.#tab;
    const isTakenBack = () => screen.textBeforeCursor === prompt || line.prompt !== undefined;
    const height = wireCommand.split('\n').length;
    screen.signs.linesAreTakenBack();
    // It takes one key to empty a line, and one to join that with the line above.
    this.#tab.write(CUT_LINE.repeat(2 * height + 1));
    // One that fills the screen has driven the prompt out, which is not drawn anew by itself.
    if (height >= screen.rows) this.#tab.write(DRAW_ANEW);
    this.#lineTakenBack = screen.until(isTakenBack, EXPECTED_PROMPT_LIMIT_MS);
  }
}

function find(languages: readonly [RegExp, Language][], text: string): Language | undefined {
  return languages.find(([pattern]) => pattern.test(text))?.[1];
}

function promptLimitMs(isExpected: boolean): number {
  return isExpected ? EXPECTED_PROMPT_LIMIT_MS : DOUBTFUL_PROMPT_LIMIT_MS;
}
