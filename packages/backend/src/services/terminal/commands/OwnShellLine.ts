import { LINE_KEYS } from '../shell/shellIntegrationMarkers.ts';
import { CUT_LINE, LINE_IS_CONTINUED, RefusedCommand, type TabLine } from './TabLine.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { typeCommand } from './typedCommand.ts';

/** How long the shell may take to answer a line key, on a busy machine or a slow connection. */
const ANSWER_LIMIT_MS = 3000;
/** How long it may take to say that it edits a line, after which it seems to have given that up. */
const EDITOR_LIMIT_MS = 500;
/** How long it may take to draw its prompt, for which some run several programs. An interrupt would break that off. */
const PROMPT_LIMIT_MS = 20_000;
const MAX_QUESTIONS = 4;

/** Bash drops a key for an interrupt that came too late, which must not be one of ours. */
const SPARE_KEY = ' ';

/** Types commands into the tab's own shell, whose hooks tell which of its reports belong to them. */
export class OwnShellLine {
  readonly #tab: TabLine;
  /** Whether the shell keeps a text that somebody had begun to type. */
  #hasTakenText = false;

  constructor(tab: TabLine) {
    this.#tab = tab;
  }

  /** Without the line keys the shell's count of lines must do. */
  get #hasKeys(): boolean {
    return this.#tab.state.hasLineKeys !== false;
  }

  sessionStarted(): void {
    this.#hasTakenText = false;
  }

  /** Waits until the shell has read all that was typed before, and its line is empty. */
  async prepare(signal: AbortSignal): Promise<void> {
    const { state, line, screen } = this.#tab;
    await screen.until(() => !state.holdsLine, state.beginsWithinMs, signal);
    if (state.holdsLine && line.isContinued) throw new RefusedCommand(LINE_IS_CONTINUED);
    // An answer is worth its round trip only after somebody has typed, who may have opened a list or begun a program.
    const isAsked = () => !state.hasEmptyLine && !state.isRunning && !signal.aborted;
    await this.#promptIsDrawn(signal);
    for (let question = 0; question < MAX_QUESTIONS && isAsked() && this.#hasKeys; question++) {
      if (question === 2) this.#write('\x03');
      this.#write(this.#takeLine(LINE_KEYS.ask));
      await screen.until(() => !isAsked(), ANSWER_LIMIT_MS, signal);
    }
    if (isAsked()) state.ignoresLineKeys();
    // No command follows now.
    if (signal.aborted || line.pausesInMs > 0) await this.giveBack();
  }

  type(command: TrackedCommand): void {
    const { state, line, screen } = this.#tab;
    const { keys, wireCommand } = typeCommand(command.task.command, {
      takesPaste: screen.isEditingLine,
      isPosixShell: true,
      isShellPrompt: true,
    });
    const capture = screen.captureNextLine();
    command.typed('own shell', wireCommand, capture);
    if (!this.#hasKeys) {
      command.lineBegins(state.lines);
      capture.lineBegins(state.lines);
    }
    const emptying = this.#hasKeys ? this.#takeLine(LINE_KEYS.begin) : CUT_LINE + SPARE_KEY;
    line.commandTyped();
    state.commandSent();
    this.#write(`${emptying}${keys}\n`);
  }

  /** The keys to send. Behind a text no spare one is needed, and it would come back with that. */
  #takeLine(key: string): string {
    const { hasPendingText } = this.#tab.line;
    this.#hasTakenText ||= hasPendingText;
    return (hasPendingText ? '' : SPARE_KEY) + key;
  }

  /** Puts what somebody had begun to type back on the line once the shell prompts, before what they have typed since. */
  async giveBack(): Promise<void> {
    const { state, line } = this.#tab;
    // Without the keys, the shell has kept nothing and would put this one on the line.
    if (!this.#hasTakenText || !state.hasLineKeys) return;
    await this.#promptIsDrawn();
    // The next command may be on its way already.
    if (!this.#hasTakenText || !state.isPrompting) return;
    this.#hasTakenText = false;
    this.#write(LINE_KEYS.giveBack);
    line.textGivenBack();
  }

  /** Until then, the terminal would show the line keys. */
  async #promptIsDrawn(signal?: AbortSignal): Promise<void> {
    const { state, line, screen, ring } = this.#tab;
    const isRead = () => screen.isEditingLine || state.isRunning;
    const isShown = () => isRead() || (!line.hasPendingText && ring.offset > state.promptOffset);
    if (screen.hasLineEditor) {
      await screen.until(isRead, EDITOR_LIMIT_MS, signal);
      await screen.until(isShown, PROMPT_LIMIT_MS, signal);
    } else await screen.until(() => isShown() || line.isAtShellPrompt, EDITOR_LIMIT_MS, signal);
  }

  /** Bash and zsh may put an interrupt off until the next key. */
  wake(): void {
    if (this.#hasKeys) this.#write(SPARE_KEY + LINE_KEYS.ask);
  }

  #write(keys: string): void {
    const { backend, record } = this.#tab;
    backend.write(record.ptyId, keys);
  }
}
