import { LINE_KEYS } from '../shell/shellIntegrationMarkers.ts';
import { LINE_IS_CONTINUED, RefusedCommand, type TabLine } from './TabLine.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { typeCommand } from './typedCommand.ts';

/** How long the shell may take to answer a line key, on a busy machine or a slow connection. */
const ANSWER_LIMIT_MS = 3000;
const EDITOR_LIMIT_MS = 500;

/** Bash drops a key for an interrupt that came too late, which must not be one of ours. */
const SPARE_KEY = ' ';
const CUT_TO_START = '\x15';

/** Types commands into the tab's own shell, whose hooks tell which of its reports belong to them. */
export class OwnShellLine {
  readonly #tab: TabLine;
  /** Whether the shell has the line keys. Very old ones may not, and then its count of lines must do. */
  #hasKeys = true;

  constructor(tab: TabLine) {
    this.#tab = tab;
  }

  /** Waits until the shell has read all that was typed before, and its line is empty. */
  async prepare(signal: AbortSignal): Promise<void> {
    const { state, line, screen } = this.#tab;
    await screen.until(() => !state.holdsLine, state.beginsWithinMs, signal);
    if (state.holdsLine && line.isContinued) throw new RefusedCommand(LINE_IS_CONTINUED);
    // An answer is worth its round trip only after somebody has typed, who may have opened a list or begun a program.
    const isAsked = () => !state.hasEmptyLine && !state.isRunning && !signal.aborted;
    for (let attempt = 0; isAsked() && this.#hasKeys; attempt++) {
      if (attempt === 2) this.#write('\x03');
      if (attempt === 3) this.#hasKeys = false;
      this.#write(SPARE_KEY + LINE_KEYS.ask);
      await screen.until(() => !isAsked(), ANSWER_LIMIT_MS, signal);
    }
    if (screen.hasLineEditor) await screen.until(() => screen.isEditingLine, EDITOR_LIMIT_MS, signal);
  }

  type(command: TrackedCommand): void {
    const { state, line, screen } = this.#tab;
    const { keys, wireCommand } = typeCommand(command.task.command, {
      takesPaste: screen.isEditingLine,
      isPosixShell: true,
      isShellPrompt: true,
    });
    command.typed('own shell', wireCommand, screen.captureNextLine());
    if (!this.#hasKeys) command.lineBegins(state.lines);
    line.commandTyped();
    state.commandSent();
    this.#write(`${this.#hasKeys ? SPARE_KEY + LINE_KEYS.begin : CUT_TO_START}${keys}\n`);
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
