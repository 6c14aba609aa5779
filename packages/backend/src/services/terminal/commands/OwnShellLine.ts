import { asksQuestion } from '../shell/question.ts';
import { CHOOSER } from '../shellActivity.ts';
import { plainText } from './commandOutput.ts';
import { LINE_KEYS, type LineKeys } from './lineKeys.ts';
import { BegunLineStands, refuseWhileAsked, type TabLine } from './TabLine.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { type TypedCommand, typeCommand, typeForPowerShell } from './typedCommand.ts';

/** How long the shell may take to answer a line key, on a busy machine or a slow connection. */
const ANSWER_LIMIT_MS = 3000;
/** How long it may take to say that it edits a line, after which it seems to have given that up. */
const EDITOR_LIMIT_MS = 500;
/** How long it may take to draw its prompt, for which some run several programs. An interrupt would break that off. */
const DRAWING_LIMIT_MS = 20_000;
/** Bash says that it edits a line before it shows the prompt, and clears that when it answers a line key. */
const REDRAW_MS = 100;
/** The same for a ble.sh without line keys, which takes its time. The terminal would show what is typed before. */
const SLOW_REDRAW_MS = 3000;
/** How long a prompt without a report stands until nothing more seems to follow. */
const REST_MS = 1000;
const MAX_QUESTIONS = 4;
/**
 * What a shell shows of its prompt. Its prompt commands may print lines before that, and a title that nobody sees; behind it
 * may stand whole lines that were typed ahead.
 */
const PROMPT_OR_BEGUN_LINE = /[$#%>❯➜λ»] |[^\n]$/;
/** A timer may end so much too early, when a silent bash still seems to hold the line with which it has begun a shell. */
const EARLY_TIMER_MS = 2;
/** How long a shell may take behind its prompt to read what was typed ahead. */
const READ_AHEAD_MS = 600;

/** It is for whoever takes or drops a key more, which must not be one of ours. An empty line is empty again without it. */
const SPARE_KEY = ' ';

/** Types commands into the tab's own shell, whose hooks tell which of its reports belong to them. */
export class OwnShellLine {
  readonly #tab: TabLine;

  constructor(tab: TabLine) {
    this.#tab = tab;
  }

  get #keys(): LineKeys {
    return LINE_KEYS[this.#tab.state.language];
  }

  /** Without the line keys the shell's count of lines must do. */
  get #hasKeys(): boolean {
    return this.#tab.state.hasLineKeys;
  }

  /** Waits until the shell has read all that was typed before. Fails where its line is not empty then. */
  async prepare(signal: AbortSignal): Promise<void> {
    const { state, line, screen, record } = this.#tab;
    await screen.until(() => !state.holdsLine, state.beginsWithinMs + EARLY_TIMER_MS, signal);
    const isBelowPrompt = state.language === 'fish' && line.isBelowPrompt;
    if (state.holdsLine && (line.isContinued || isBelowPrompt)) throw new BegunLineStands(line.begunText);
    if (state.holdsLine && this.#isAsking) throw refuseWhileAsked(screen.textBeforeCursor.trim());
    await this.#promptIsDrawn(signal);
    await this.#readsAhead(signal);
    const isBegun =
      line.isSurelyBegun(record.remoteOs === 'windows') ||
      (this.#hasKeys && (await this.#saysLineIsBegun(signal)));
    const isFree = !isBegun && (this.#hasKeys || (line.isUntouched && (await this.#comesToRest(signal))));
    const redrawMs = this.#hasKeys ? REDRAW_MS : SLOW_REDRAW_MS;
    await screen.until(() => screen.cursorColumn > 0, redrawMs, signal);
    if (!isFree && !signal.aborted) throw new BegunLineStands(line.begunText);
  }

  /**
   * Whether the shell says that something stands on its line. An answer is worth its round trip only after somebody has typed,
   * who may have opened a list or begun a program.
   */
  async #saysLineIsBegun(signal: AbortSignal): Promise<boolean> {
    const { state, line, screen } = this.#tab;
    const { inputs } = line;
    const isOpen = () =>
      state.isLineBegun === undefined && !state.isRunning && line.inputs === inputs && !signal.aborted;
    if (isOpen() && line.isTypedAtPrompt && (await this.#hasOpenedProgram())) return true;
    for (let question = 0; question < MAX_QUESTIONS && isOpen(); question++) {
      state.isAsked = true;
      this.#tab.write(this.#withSpareKey(this.#keys.ask));
      await screen.until(() => !isOpen(), ANSWER_LIMIT_MS, signal);
    }
    if (!isOpen()) return state.isLineBegun === true;
    state.keyIsUnanswered();
    return this.#hasKeys;
  }

  /** Whether the line editor has opened a program that has the keys, such as an editor for the line or a list to choose from. */
  async #hasOpenedProgram(): Promise<boolean> {
    const { backend, record, screen } = this.#tab;
    const activity = await backend.getActivity?.(record.ptyId).catch(() => undefined);
    if (!activity?.reader || activity.hasKeys) return false;
    // Others work beside the shell, such as one that keeps a log of it.
    return screen.isAlternate || CHOOSER.test(activity.reader);
  }

  /** Lines that were typed ahead may be the beginning of a longer command, in which bash answers no line key. */
  async #readsAhead(signal: AbortSignal): Promise<void> {
    const { state, line, screen } = this.#tab;
    if (!state.mayReadAhead) return;
    await screen.until(() => line.isContinued, READ_AHEAD_MS, signal);
    if (line.isContinued) throw new BegunLineStands(line.begunText);
    state.hasReadAhead();
  }

  /**
   * Whether a shell without line keys has dealt with all lines that were sent to it. Some take several at once, and answer
   * them with one prompt.
   */
  async #comesToRest(signal: AbortSignal): Promise<boolean> {
    const { state, line, screen } = this.#tab;
    const isAtRest = () => !state.holdsLine || (line.isAtShellPrompt && screen.quietMs > REST_MS);
    for (let waitedMs = 0; !isAtRest() && waitedMs < DRAWING_LIMIT_MS && !signal.aborted; waitedMs += REST_MS)
      await screen.until(() => !state.holdsLine, REST_MS, signal);
    return isAtRest();
  }

  /** Whether the shell has taken a line and wants an answer before it runs it, as zsh does to correct a name. */
  get #isAsking(): boolean {
    const { screen } = this.#tab;
    return !screen.isEditingLine && asksQuestion(screen.textBeforeCursor);
  }

  type(command: TrackedCommand): void {
    const { state, line, screen } = this.#tab;
    const keys = state.takesCommands
      ? this.#withSpareKey(this.#keys.begin) + this.#keys.write(command.task.command, screen.cursorColumn)
      : undefined;
    const typed = this.#typed(command.task.command);
    const capture = screen.signs.captureNextLine();
    if (this.#tab.record.remoteOs === 'windows') capture.awaitsPainting(typed.wireCommand);
    command.typed('own shell', keys ? command.task.command : typed.wireCommand, capture);
    if (!keys) {
      command.lineBegins(state.lines);
      capture.lineBegins(state.lines);
    }
    line.learnPrompt();
    line.commandTyped();
    state.commandSent();
    this.#tab.write(keys ?? `${SPARE_KEY}${typed.keys}\r`);
  }

  /** The command as it goes to a shell that answers no line keys. */
  #typed(command: string): TypedCommand {
    const { state, screen } = this.#tab;
    if (state.language === 'powershell') {
      const typed = typeForPowerShell(command);
      return { ...typed, wireCommand: this.#hasKeys ? command : typed.wireCommand };
    }
    return typeCommand(command, {
      takesPaste: screen.isEditingLine,
      isPosixShell: state.language === 'sh',
      isShellPrompt: true,
    });
  }

  #withSpareKey(key: string): string {
    const { line, state } = this.#tab;
    return (state.language === 'sh' && line.mayTakeKey ? SPARE_KEY : '') + key;
  }

  /** Until the line editor reads them, the terminal would show the line keys. */
  async #promptIsDrawn(signal?: AbortSignal): Promise<void> {
    const { state, line, screen, ring } = this.#tab;
    // An interrupt also ends what fish asks for its prompt, which then stays empty until a key calls for another.
    const isCutOff = state.language === 'fish' && line.isCancelled;
    const isRead = () => screen.isEditingLine || state.readsKeys || state.isRunning || isCutOff;
    if (state.language === 'powershell' && this.#hasKeys) {
      await screen.until(isRead, DRAWING_LIMIT_MS, signal);
    } else if (screen.signs.hasLineEditor) {
      await screen.until(isRead, EDITOR_LIMIT_MS, signal);
      await screen.until(
        () => isRead() || (!line.hasPendingText && line.isAtShellPrompt),
        DRAWING_LIMIT_MS,
        signal,
      );
    } else {
      await screen.until(() => isRead() || line.isAtShellPrompt, EDITOR_LIMIT_MS, signal);
      const isShown = () => PROMPT_OR_BEGUN_LINE.test(plainText(ring.contentFrom(state.promptOffset)));
      await screen.until(() => isRead() || isShown(), DRAWING_LIMIT_MS, signal);
    }
  }

  /**
   * Bash and zsh may put an interrupt off until the next key, which somebody may have typed already. fish shows no other
   * prompt behind one: answers whether it says that its line is empty.
   */
  async wake(signal: AbortSignal): Promise<boolean> {
    const { state, line, write } = this.#tab;
    if (!this.#hasKeys) return false;
    if (state.language === 'fish' && line.isCancelled) await this.#saysLineIsBegun(signal);
    else write((line.isCancelled ? SPARE_KEY : '') + this.#keys.ask);
    return state.isPrompting && state.isLineBegun === false;
  }
}
