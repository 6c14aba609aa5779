import { randomUUID } from 'node:crypto';
import type { TerminalRecord } from '@tovrel/shared/terminals.ts';
import type { RingBufferView } from './ChunkedRingBuffer.ts';
import { type CommandOutput, resolveCommandOutput } from './commandOutput.ts';
import type { RunCommandOptions, TerminalCommandResult, TerminalCommandTask } from './commandTasks.ts';
import { COMMAND_TRACKING_FAILURE_MESSAGE, followCommand } from './commandTracking.ts';
import { WAIT_LIMIT_MS, waitForCommandEnd } from './commandWait.ts';
import type { HeadlessScreen } from './HeadlessScreen.ts';
import type { ScreenCapture } from './ScreenCapture.ts';
import type { CommandTrackingToken, TerminalBackend } from './TerminalBackend.ts';
import { typeCommand } from './typedCommand.ts';

/** How long a command waits for a shell that is still running its start files. */
const START_UP_LIMIT_MS = 10_000;
/** How long a command waits for the prompt of a shell that may be busy with something else. */
const PROMPT_LIMIT_MS = 500;

/** Ended commands that stay readable, by number and by the length of their outputs together. */
const MAX_ENDED_TASKS = 500;
const MAX_ENDED_LENGTH = 10_000_000;

/** What a shell prints when its line editor has taken a line. */
const LINE_ACCEPTED = '\x1b[?2004l';

interface TrackedCommand {
  readonly task: TerminalCommandTask;
  readonly onFinished: ((result: TerminalCommandResult) => void) | undefined;
  /** Fires when the command has ended, in whatever way. */
  readonly ended: AbortController;
  /** Only a shell that has taken the typed line can report the command's end. */
  progress: 'waiting' | 'typed' | 'accepted';
  capture?: ScreenCapture;
  /** The offset at which the command's output begins. */
  streamStart: number;
  /** The last output before the shell has taken the line; its answer may be split between two chunks. */
  echoEnd: string;
  /** An end that the shell has reported while the screen still lagged behind. */
  reportedEnd?: { exitCode: number | undefined };
}

/** The commands that the system runs in one tab, one at a time, each with its true end, output and exit code. */
export class TabCommands {
  readonly #record: Readonly<TerminalRecord>;
  readonly #backend: TerminalBackend;
  readonly #screen: HeadlessScreen;
  readonly #ring: RingBufferView;
  readonly #onDirectoriesReported: () => void;
  /** In the order in which they started. */
  readonly #commands = new Map<string, TrackedCommand>();
  #active: TrackedCommand | undefined;
  #hasSession = false;
  #hasPrompted = false;

  constructor(
    record: Readonly<TerminalRecord>,
    backend: TerminalBackend,
    screen: HeadlessScreen,
    ring: RingBufferView,
    onDirectoriesReported: () => void,
  ) {
    this.#record = record;
    this.#backend = backend;
    this.#screen = screen;
    this.#ring = ring;
    this.#onDirectoriesReported = onDirectoriesReported;
  }

  get active(): TerminalCommandTask | undefined {
    return this.#active?.task;
  }

  /** Whether the tab shows a transcript of the running command in place of what its machine sends. */
  get hidesOutput(): boolean {
    return this.#active?.task.displayMode === 'synthetic-transcript';
  }

  /** Newest first. */
  list(): TerminalCommandTask[] {
    return Array.from(this.#commands.values(), ({ task }) => task).reverse();
  }

  // Starting

  /** Starts a command; `dispatched` resolves when the tab has it. Fails when the tab is not ready or busy. */
  start(
    command: string,
    type: TerminalCommandTask['type'],
    onFinished?: (result: TerminalCommandResult) => void,
  ): { id: string; dispatched: Promise<void> } {
    const { id, title, runtimeState } = this.#record;
    if (runtimeState !== 'ready') {
      throw new Error(`Terminal ${title || id} is not ready (state=${runtimeState}).`);
    }
    if (this.#active) {
      throw new Error(
        `There is a running exec_command in the terminal tab: "${this.#active.task.command}". If you need to end the ` +
          'previous command, use write_stdin to end it, otherwise wait until it finishes.',
      );
    }
    const tracked: TrackedCommand = {
      task: this.#createTask(command, type, () => this.#ring.contentFrom(tracked.streamStart)),
      onFinished,
      ended: new AbortController(),
      progress: 'waiting',
      streamStart: this.#ring.offset,
      echoEnd: '',
    };
    const { task } = tracked;
    this.#commands.set(task.id, tracked);
    this.#active = tracked;
    return { id: task.id, dispatched: this.#dispatch(tracked) };
  }

  /** A running command's output is read from what the tab keeps anyway, so that following a flood costs nothing. */
  #createTask(
    command: string,
    type: TerminalCommandTask['type'],
    readStreamed: () => string,
  ): TerminalCommandTask {
    let finalOutput: string | undefined;
    return {
      id: randomUUID(),
      command,
      wireCommand: command,
      type,
      status: 'running',
      startOffset: this.#ring.offset,
      startTime: Date.now(),
      get output() {
        return finalOutput ?? readStreamed();
      },
      set output(text) {
        finalOutput = text;
      },
    };
  }

  async #dispatch(command: TrackedCommand): Promise<void> {
    if (this.#backend.executeCommand) {
      this.#runInBackend(command, this.#backend.executeCommand(this.#record.ptyId, command.task.command));
      return;
    }
    try {
      await this.#shellListens();
      // Nothing to track means that the end shows in the output.
      const token = await this.#backend.prepareCommandTracking?.(this.#record.ptyId).catch(() => undefined);
      if (!command.ended.signal.aborted) this.#type(command, token);
    } catch (error) {
      this.#finish(command, -1, failureOutput(error));
    }
  }

  async #runInBackend(
    command: TrackedCommand,
    execution: Promise<{ exitCode: number; stdout: string; stderr: string }>,
  ): Promise<void> {
    try {
      const { exitCode, stdout, stderr } = await execution;
      this.#finish(command, exitCode, wholeOutput(stderr ? `${stdout}\n${stderr}` : stdout));
    } catch (error) {
      this.#finish(command, -1, failureOutput(error));
    }
  }

  /** What is typed while a shell starts or runs something else would be echoed twice, or read by the wrong program. */
  async #shellListens(): Promise<void> {
    const hasStarted = () =>
      this.#hasSession &&
      (this.#hasPrompted || this.#backend.hasShellIntegration?.(this.#record.ptyId) !== true);
    await this.#screen.until(hasStarted, START_UP_LIMIT_MS);
    if (this.#screen.hasLineEditor)
      await this.#screen.until(() => this.#screen.isEditingLine, PROMPT_LIMIT_MS);
  }

  #type(command: TrackedCommand, token: CommandTrackingToken | undefined): void {
    const { task } = command;
    const { keys, wireCommand, isGroup } = typeCommand(task.command, {
      takesPaste: this.#screen.isEditingLine,
      isPosixShell: this.#hasPrompted && this.#record.remoteOs !== 'windows',
    });
    command.capture = this.#screen.captureNextLine({ isGroup });
    command.progress = this.#screen.hasLineEditor ? 'typed' : 'accepted';
    task.wireCommand = wireCommand;
    task.startAbsLine = command.capture.startLine;
    task.startOffset = this.#ring.offset;
    command.streamStart = this.#ring.offset;
    this.#backend.write(this.#record.ptyId, keys + (this.#record.remoteOs === 'windows' ? '\r' : '\n'));
    if (token) {
      task.completionTracking = Object.assign(token, { dispatchedAtMs: Date.now() });
      this.#follow(command, token);
    } else {
      this.#giveUpInSilentTab(command);
    }
  }

  async #follow(command: TrackedCommand, token: CommandTrackingToken): Promise<void> {
    const update = await followCommand(this.#backend, this.#record.ptyId, token, command.ended.signal);
    if (!update || command.ended.signal.aborted) return;
    if (update === 'lost') {
      const { output } = this.#resolveOutput(command);
      const message = output
        ? `${output}\n\n${COMMAND_TRACKING_FAILURE_MESSAGE}`
        : COMMAND_TRACKING_FAILURE_MESSAGE;
      this.#finish(command, -1, wholeOutput(message));
      return;
    }
    if (update.output !== undefined) command.task.capturedOutput = update.output;
    if (update.cwd !== undefined || update.homeDir !== undefined) this.#onDirectoriesReported();
    this.#finish(command, update.exitCode);
  }

  /** A tab that never reports the end of a command would be busy with its first one for ever. */
  #giveUpInSilentTab(command: TrackedCommand): void {
    const limit = setTimeout(() => {
      if (!this.#hasPrompted) this.#finish(command, undefined);
    }, WAIT_LIMIT_MS).unref();
    command.ended.signal.addEventListener('abort', () => clearTimeout(limit));
  }

  // What the tab's output says

  /** Takes note of output as users see it, which ends at the given offset. */
  hear(text: string, endOffset: number): void {
    const command = this.#active;
    if (!command || command.progress === 'waiting') return;
    command.task.lastOutputAtMs = Date.now();
    if (command.progress === 'accepted') return;
    const recent = command.echoEnd + text;
    const accepted = recent.indexOf(LINE_ACCEPTED);
    if (accepted < 0) {
      command.echoEnd = recent.slice(1 - LINE_ACCEPTED.length);
      return;
    }
    command.progress = 'accepted';
    if (command.capture?.isGroup) return;
    command.streamStart = endOffset - (recent.length - accepted - LINE_ACCEPTED.length);
  }

  /** The shell is about to prompt, with the exit code of what it ran last. */
  shellReported(exitCode: number | undefined): void {
    const isStartUp = !this.#hasPrompted && this.#backend.hasShellIntegration?.(this.#record.ptyId) === true;
    this.#hasPrompted = true;
    if (!isStartUp) this.#reportEnd(exitCode);
  }

  /** A line of the output names a finished task, or means the one that runs. */
  taskReported(taskId: string | undefined, exitCode: number): void {
    if (taskId === undefined || taskId === this.active?.id) this.#reportEnd(exitCode);
  }

  /** Ends the running command once the screen shows everything that came before the report. */
  #reportEnd(exitCode: number | undefined): void {
    const command = this.#active;
    if (command?.progress !== 'accepted') return;
    const report = { exitCode };
    command.reportedEnd = report;
    this.#screen.afterWrites(() => {
      if (command.reportedEnd === report) this.#finish(command, exitCode);
    });
  }

  // Ending

  #resolveOutput({ task, capture }: TrackedCommand): CommandOutput {
    return resolveCommandOutput(task, capture?.read());
  }

  #finish(command: TrackedCommand, exitCode: number | undefined, given?: CommandOutput): void {
    if (command.ended.signal.aborted) return;
    const { output, captureStatus } = given ?? this.#resolveOutput(command);
    const { task, onFinished } = command;
    task.output = output;
    task.captureStatus = captureStatus;
    this.#end(command, 'finished', exitCode);
    if (task.suppressFinishCallback || !onFinished) return;
    try {
      onFinished(resultOf(task));
    } catch (error) {
      console.warn(`[TerminalService] The finish callback of command ${task.id} failed:`, error);
    }
  }

  #end(command: TrackedCommand, status: 'finished' | 'aborted', exitCode: number | undefined): void {
    const { task } = command;
    // Reading it once more keeps what a running command has printed so far.
    task.output = String(task.output);
    task.status = status;
    task.endTime = Date.now();
    if (exitCode !== undefined) task.exitCode = exitCode;
    task.endOffset = task.startOffset + task.output.length;
    if (this.#active === command) this.#active = undefined;
    command.capture?.dispose();
    command.capture = undefined;
    this.#forgetOldest();
    command.ended.abort();
  }

  #forgetOldest(): void {
    let excess = 0;
    for (const { task } of this.#commands.values()) excess += task.output.length;
    excess -= MAX_ENDED_LENGTH;
    for (const [id, { task }] of this.#commands) {
      if (excess <= 0 && this.#commands.size <= MAX_ENDED_TASKS) return;
      if (task.status === 'running') continue;
      this.#commands.delete(id);
      excess -= task.output.length;
    }
  }

  sessionStarted(): void {
    this.#hasSession = true;
  }

  /** The running command ends with its session, without a call to its finish callback. */
  sessionEnded(exitCode: number): void {
    this.#hasSession = false;
    this.#hasPrompted = false;
    this.#screen.leaveLineEditor();
    if (this.#active) this.#end(this.#active, 'aborted', exitCode);
  }

  /** The tab is gone, and its commands with it. */
  dispose(): void {
    const active = this.#active;
    this.#commands.clear();
    this.#active = undefined;
    active?.ended.abort();
  }

  // Waiting

  /** Waits for a command's end, its caller's abort or skip, or the time limit, whichever comes first. */
  async wait(taskId: string, options: RunCommandOptions): Promise<TerminalCommandResult> {
    const command = this.#commands.get(taskId);
    if (!command) throw new Error(`Task ${taskId} not found.`);
    const { task, ended } = command;
    if (options.suppressFinishCallback && task.status === 'running') task.suppressFinishCallback = true;

    const reason = await waitForCommandEnd(ended.signal, options);
    if (reason === 'ended') {
      if (this.#commands.get(taskId) !== command) throw new Error(`Task ${taskId} not found.`);
      return resultOf(task);
    }
    if (options.suppressFinishCallback) delete task.suppressFinishCallback;
    switch (reason) {
      case 'aborted':
        this.#abort(command, options.interruptOnAbort ?? true);
        return unfinished(task, 'Command aborted by user.', -2);
      case 'skipped':
        return unfinished(task, 'USER_SKIPPED_WAIT', -3);
      case 'timed-out':
        return unfinished(
          task,
          'Command timed out (120s). The process is still running in the background.',
          -1,
        );
    }
  }

  #abort(command: TrackedCommand, interrupts: boolean): void {
    // A command that has not been typed yet must not be typed after its caller has given it up.
    const isTyped = command.progress !== 'waiting';
    if (isTyped && !interrupts) return;
    if (isTyped) this.#backend.write(this.#record.ptyId, '\x03');
    if (!command.ended.signal.aborted) this.#end(command, 'aborted', -2);
  }
}

function wholeOutput(output: string): CommandOutput {
  return { output, captureStatus: output.length > 200_000 ? 'display-truncated' : 'complete' };
}

function failureOutput(error: unknown): CommandOutput {
  return wholeOutput(`Error: ${error instanceof Error ? error.message : String(error)}`);
}

function resultOf({ id, output, exitCode, captureStatus }: TerminalCommandTask): TerminalCommandResult {
  return {
    stdoutDelta: output,
    exitCode: exitCode ?? -1,
    history_command_match_id: id,
    ...(captureStatus && { captureStatus }),
  };
}

function unfinished({ id }: TerminalCommandTask, text: string, exitCode: number): TerminalCommandResult {
  return { stdoutDelta: text, exitCode, history_command_match_id: id };
}
