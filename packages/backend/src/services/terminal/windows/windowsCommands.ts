import { setTimeout as sleep } from 'node:timers/promises';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import {
  type CommandOutput,
  stripEchoedCommand,
  stripMarkers,
  wholeOutput,
} from '../commands/commandOutput.ts';
import type { TerminalCommandTask } from '../commands/commandTasks.ts';
import type { TrackedCommand } from '../commands/TrackedCommand.ts';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import {
  type CommandTrackingToken,
  type CommandTrackingUpdate,
  isTerminalFileSystemBackend,
  type TerminalBackend,
} from '../TerminalBackend.ts';
import {
  findVisibleWindowsPrompt,
  isWindowsPromptRendered,
  type WindowsPromptContext,
} from './windowsPromptText.ts';
import { normalizeWindowsTaskOutput, selectWindowsTaskOutput } from './windowsTaskOutput.ts';
import { normalizeSyntheticWindowsTaskOutput } from './windowsTaskOutputSynthetic.ts';
import { buildSyntheticTaskCompletionDisplay, buildSyntheticTaskPrelude } from './windowsTranscript.ts';

/** The terminal still receives the shell's own prompt for a moment after a command has ended. */
const QUIET_MS = 1000;
/** A program left in the background may print for ever. */
const QUIET_LIMIT_MS = 10_000;

/** A prompt that the command has redefined is never recognised. */
const PROMPT_LIMIT_MS = 5000;
const PROMPT_ROWS = 7;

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
   * when there is no such file, or it cannot be written, and the command must be typed.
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
      // What has arrived of it would run after the typed command.
      await write('').catch(() => {});
      return false;
    }
    if (ended.aborted) return true;
    command.requested('PowerShell', displayMode);
    if (displayMode) this.#display(buildSyntheticTaskPrelude(this.#prompt(), task.command));
    backend.write(ptyId, '\r');
    return true;
  }

  /** Waits, within a limit, until the tab has received what the shell prints after a command. */
  async settle({ task, ended }: TrackedCommand, { cwd }: CommandTrackingUpdate): Promise<void> {
    if (task.displayMode) await waitForQuiet(task, ended);
    else await this.#screen.until(() => this.#showsPromptOf(cwd), PROMPT_LIMIT_MS, ended);
  }

  #showsPromptOf(cwd: string | undefined): boolean {
    const last = this.#screen.cursorLine;
    const rows = this.#screen.textBetween(Math.max(0, last - PROMPT_ROWS + 1), last);
    return isWindowsPromptRendered(rows.split('\n'), cwd);
  }

  /** What a command has printed. */
  readOutput(command: TrackedCommand): CommandOutput {
    const { task } = command;
    const { capturedOutput, displayMode, wireCommand } = task;
    if (displayMode) {
      return wholeOutput(
        capturedOutput === undefined
          ? normalizeSyntheticWindowsTaskOutput(task.output, task, { source: 'raw' })
          : normalizeSyntheticWindowsTaskOutput(capturedOutput, task, { source: 'captured' }),
      );
    }
    const prompt = this.#prompt();
    const clean = (text: string) =>
      normalizeWindowsTaskOutput(stripEchoedCommand(stripMarkers(text), wireCommand), task, prompt);
    const screen = command.readScreen();
    const result = wholeOutput(
      selectWindowsTaskOutput(screen && clean(screen.text), clean(task.output), task),
    );
    return screen?.isTruncated ? { ...result, captureStatus: 'display-truncated' } : result;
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

async function waitForQuiet(task: TerminalCommandTask, ended: AbortSignal): Promise<void> {
  const limit = Date.now() + QUIET_LIMIT_MS;
  while (!ended.aborted) {
    const quietAt = (task.lastOutputAtMs ?? task.startTime) + QUIET_MS;
    const restMs = Math.min(quietAt, limit) - Date.now();
    if (restMs <= 0) return;
    await sleep(restMs, undefined, { signal: ended }).catch(() => {});
  }
}
