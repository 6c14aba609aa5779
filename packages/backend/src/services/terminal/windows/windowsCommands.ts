import { setTimeout as sleep } from 'node:timers/promises';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { type CommandOutput, plainText, wholeOutput } from '../commands/commandOutput.ts';
import type { TerminalCommandTask } from '../commands/commandTasks.ts';
import type { ShellState } from '../commands/ShellState.ts';
import type { TrackedCommand } from '../commands/TrackedCommand.ts';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import { stripTerminalControlSequences } from '../output/outputText.ts';
import {
  type CommandTrackingToken,
  isTerminalFileSystemBackend,
  type TerminalBackend,
} from '../TerminalBackend.ts';
import { countPromptRows, untilPromptIsPainted } from './consolePrompt.ts';
import { findVisibleWindowsPrompt, toLines, type WindowsPromptContext } from './windowsPromptText.ts';
import { buildSyntheticTaskCompletionDisplay, buildSyntheticTaskPrelude } from './windowsTranscript.ts';

/** The terminal still receives the shell's own prompt for a moment after a command has ended. */
const QUIET_MS = 1000;
/** A program left in the background may print for ever. */
const QUIET_LIMIT_MS = 10_000;

/** How soon after its prompt a shell tells that it reads keys, and how many lines that prompt has. */
const KEYS_LIMIT_MS = 200;

/** Longer than any prompt line. */
const PROMPT_SEARCH_LENGTH = 2000;

/** What commands in a Windows tab need beyond those in others. */
export class WindowsCommands {
  readonly #record: Readonly<TerminalRecord>;
  readonly #backend: TerminalBackend;
  readonly #screen: HeadlessScreen;
  readonly #ring: RingBufferView;
  readonly #display: (text: string) => void;

  constructor(
    record: Readonly<TerminalRecord>,
    backend: TerminalBackend,
    screen: HeadlessScreen,
    ring: RingBufferView,
    display: (text: string) => void,
  ) {
    this.#record = record;
    this.#backend = backend;
    this.#screen = screen;
    this.#ring = ring;
    this.#display = display;
  }

  /**
   * Leaves a command in the file that the shell reads before its next prompt, and asks for that prompt. Answers false
   * when there is no such file, or it cannot be written.
   */
  async request(command: TrackedCommand, token: CommandTrackingToken): Promise<boolean> {
    const { dispatchMode, commandRequestPath, displayMode } = token;
    if (dispatchMode !== 'prompt-file' || !commandRequestPath) return false;
    const backend = this.#backend;
    if (!isTerminalFileSystemBackend(backend)) return false;
    const { ptyId } = this.#record;
    const { task, ended } = command;
    const write = (text: string) => backend.writeFile(ptyId, commandRequestPath, text);
    try {
      await write(Buffer.from(task.command).toString('base64'));
      // Given up meanwhile, it must not run at a later prompt either.
      if (ended.aborted) await write('');
    } catch {
      // What has arrived of it must not run later.
      await write('').catch(() => {});
      return false;
    }
    if (ended.aborted) return true;
    command.requested('prompt file', displayMode);
    if (displayMode) this.#display(buildSyntheticTaskPrelude(this.#prompt(), task.command));
    backend.write(ptyId, '\r');
    return true;
  }

  /** Waits, within a limit, until the tab has received what the shell prints after a command. */
  async settle({ task, ended }: TrackedCommand): Promise<void> {
    const limit = Date.now() + QUIET_LIMIT_MS;
    while (!ended.aborted) {
      const quietAt = (task.lastOutputAtMs ?? task.startTime) + QUIET_MS;
      const restMs = Math.min(quietAt, limit) - Date.now();
      if (restMs <= 0) return;
      await sleep(restMs, undefined, { signal: ended }).catch(() => {});
    }
  }

  /** The shell has reported its next prompt, which the console may still have to paint, with the output above it. */
  async promptFollows(command: TrackedCommand, state: ShellState): Promise<void> {
    const cwd = this.#backend.getCwd(this.#record.ptyId);
    const { offset } = this.#ring;
    const isPainting = () => this.#ring.offset > offset;
    const lastLineRows = await untilPromptIsPainted(this.#screen, cwd, command.typedLine, isPainting);
    if (state.hasLineKeys) await this.#screen.until(() => state.readsKeys, KEYS_LIMIT_MS);
    command.promptShown(countPromptRows(this.#screen, state.promptLines, lastLineRows), 0);
  }

  /** What a command from the file has printed. */
  readOutput({ task: { capturedOutput, output } }: TrackedCommand): CommandOutput {
    if (capturedOutput === undefined) return { output: plainText(output), captureStatus: 'partial' };
    const lines = toLines(stripTerminalControlSequences(capturedOutput.replaceAll('\r\n', '\n')));
    return wholeOutput(
      lines
        .map((line) => line.trimEnd())
        .join('\n')
        .replace(/^\n+/, '')
        .trimEnd(),
    );
  }

  /** Completes the transcript of a command that has just ended. */
  showEnd({ displayMode, output }: TerminalCommandTask): void {
    if (displayMode) this.#display(buildSyntheticTaskCompletionDisplay(this.#prompt(), output));
  }

  #prompt(): WindowsPromptContext {
    const { cursorLine } = this.#screen;
    return {
      visiblePrompt: findVisibleWindowsPrompt(
        this.#ring.contentFrom(this.#ring.offset - PROMPT_SEARCH_LENGTH),
        this.#screen.textBetween(cursorLine, cursorLine),
      ),
      cwd: this.#backend.getCwd(this.#record.ptyId),
    };
  }
}
