import { setTimeout as sleep } from 'node:timers/promises';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import type { ShellReport } from '../shell/shellIntegrationMarkers.ts';
import type { CommandTrackingToken, TerminalBackend } from '../TerminalBackend.ts';
import { WindowsCommands } from '../windows/windowsCommands.ts';
import { ChatPlaces } from './ChatPlaces.ts';
import { type CommandOutput, wholeOutput } from './commandOutput.ts';
import {
  type RunCommandOptions,
  type TerminalCommandResult,
  type TerminalCommandTask,
  UnknownTask,
  type WaitOutcome,
} from './commandTasks.ts';
import { followCommand, withTrackingFailure } from './commandTracking.ts';
import { UNFINISHED, waitForCommandEnd } from './commandWait.ts';
import { isStatementOpen, OPEN_STATEMENT } from './openStatement.ts';
import { BegunLineStands, BusyTab, RefusedCommand } from './TabLine.ts';
import { MovedTab, TabShell } from './TabShell.ts';
import { type ReportedEnd, TrackedCommand } from './TrackedCommand.ts';
import { UnreportedEnds } from './UnreportedEnds.ts';

const log = logger('TerminalService');

/** Ended commands that stay readable, by number and by the length of their outputs together. */
const MAX_ENDED_TASKS = 500;
const MAX_ENDED_LENGTH = 10_000_000;

/** How long a shell may take to start a command's first program, on a busy machine and with hooks of its user's. */
const LAUNCH_MS = 1000;
/** The same for a busy machine to begin with the command at all. */
const LAUNCH_LIMIT_MS = 10_000;

/** How long a prompt may take to show once a line is awaited. */
const PROMPT_TEXT_MS = 200;

const ENDED_BEFORE_START = 'Error: The shell ended before it could take the command.';

type StartOptions = Pick<
  RunCommandOptions,
  'onFinished' | 'returnsToPrompt' | 'place' | 'chatId' | 'lineLimitMs' | 'onBegunLine'
>;

/** What somebody runs to leave a shell. Whatever else ends one may have been meant to go on in it. */
const LEAVING_COMMAND = /^\s*[\\.:]?(?:bye|exit|logout|q(?:uit)?)(?:\(\))?\s*;?\s*$/i;

/** What may end the shell that reads it. Neither `su` nor a quiet `ssh` says that it has, but the next prompt may. */
const ENDING_SCRIPT = /\b(?:exit|logout)\b|\bset -\w*e/;
/** What ssh says at the end of a connection, behind the output of the command that ran there. */
const CONNECTION_END = /[Cc]onnection to \S+ closed|Broken pipe|not responding/;
const END_LENGTH = 200;

/**
 * The commands that the system runs in one tab, one at a time, each with its true end, output and exit code. The end is
 * told by the backend, by a report in the output or, where nobody reports it, by what the screen shows.
 */
export class TabCommands {
  readonly shell: TabShell;
  readonly chats: ChatPlaces;
  readonly #record: Readonly<TerminalRecord>;
  readonly #backend: TerminalBackend;
  readonly #screen: HeadlessScreen;
  readonly #ring: RingBufferView;
  readonly #onDirectoriesReported: () => void;
  readonly #windows: WindowsCommands;
  readonly #unreportedEnds: UnreportedEnds;
  /** In the order in which they started. */
  readonly #commands = new Map<string, TrackedCommand>();
  #active: TrackedCommand | undefined;
  /** Types it again when the shell has not taken it. */
  #retry = () => {};
  #isClosed = false;

  constructor(
    record: Readonly<TerminalRecord>,
    backend: TerminalBackend,
    screen: HeadlessScreen,
    ring: RingBufferView,
    onDirectoriesReported: () => void,
    display: (text: string) => void,
  ) {
    this.#record = record;
    this.#backend = backend;
    this.#screen = screen;
    this.#ring = ring;
    this.#onDirectoriesReported = onDirectoriesReported;
    this.shell = new TabShell(record, backend, screen, ring);
    this.chats = new ChatPlaces(() => this.shell.place);
    this.#windows = new WindowsCommands(record, backend, screen, ring, display);
    this.#unreportedEnds = new UnreportedEnds(this.shell, screen, ring, (command, output) =>
      this.#finish(command, undefined, output),
    );
  }

  get active(): TerminalCommandTask | undefined {
    return this.#active?.task;
  }

  /** Whether the tab shows a transcript of the running command in place of what its machine sends. */
  get hidesOutput(): boolean {
    return this.active?.displayMode === 'synthetic-transcript';
  }

  /** Newest first. */
  list(): TerminalCommandTask[] {
    return Array.from(this.#commands.values(), ({ task }) => task).reverse();
  }

  /**
   * Starts a command; `dispatched` resolves when the tab has it, or with the reason why it has been refused. Fails when
   * the tab is not ready or busy.
   */
  start(
    command: string,
    type: TerminalCommandTask['type'],
    options: StartOptions = {},
  ): { id: string; dispatched: Promise<Error | undefined> } {
    const { id, title, runtimeState } = this.#record;
    if (runtimeState !== 'ready') {
      throw new Error(`Terminal ${title || id} is not ready (state=${runtimeState}).`);
    }
    if (this.active) {
      throw new BusyTab(
        `There is a running exec_command in the terminal tab: "${this.active.command}". If you need to end the ` +
          'previous command, use write_stdin to end it, otherwise wait until it finishes.',
      );
    }
    const tracked = new TrackedCommand(command, type, this.#ring);
    tracked.onFinished = options.onFinished;
    tracked.returnsToPrompt = options.returnsToPrompt ?? false;
    tracked.chatId = options.chatId;
    this.#commands.set(tracked.task.id, tracked);
    this.#active = tracked;
    const dispatched = this.#dispatch(tracked, options).then(() => tracked.refusal);
    return { id: tracked.task.id, dispatched };
  }

  /** Never rejects: a command that cannot go out ends with the reason as its output. */
  async #dispatch(command: TrackedCommand, options: StartOptions): Promise<void> {
    if (this.#backend.executeCommand) {
      void this.#runInBackend(command);
      return;
    }
    this.#retry = () => void this.#dispatch(command, options);
    try {
      const reader = await this.shell.prepare(command.ended, options);
      // Without a hidden channel the end shows in the output.
      const token = await this.#backend.prepareCommandTracking?.(this.#record.ptyId).catch(() => undefined);
      if (command.ended.aborted) return;
      // Taken before the command goes out, or the report of a quick one would seem older than it.
      if (token) token.dispatchedAtMs = Date.now();
      const isRequested = token && (await this.#windows.request(command, token));
      if (command.ended.aborted) return;
      const { place } = this.shell;
      if (!isRequested) {
        const onNextPrompt = (exitCode?: number) => this.#reportEnd({ exitCode, offset: this.#ring.offset });
        this.shell.type(command, reader, onNextPrompt);
      }
      // Wherever the tab's own shell leads from there, the chat has led it.
      if (command.chatId) this.chats.learn(command.chatId, command.isForeign ? place : undefined);
      if (token) void this.#follow(command, token);
      else this.#unreportedEnds.watch(command, reader);
    } catch (error) {
      this.#fail(command, error);
    }
  }

  /** The command has not been typed, and never will be. */
  #fail(command: TrackedCommand, error: unknown): void {
    if (error instanceof RefusedCommand) command.refusal = error;
    if (error instanceof MovedTab && command.chatId) this.chats.learn(command.chatId);
    this.#finish(command, -1, failureOutput(error));
  }

  async #runInBackend(command: TrackedCommand): Promise<void> {
    try {
      const result = await this.#backend.executeCommand?.(this.#record.ptyId, command.task.command, {
        signal: command.ended,
      });
      if (!result) return;
      const { exitCode, stdout, stderr } = result;
      this.#finish(command, exitCode, wholeOutput(stderr ? `${stdout}\n${stderr}` : stdout));
    } catch (error) {
      this.#finish(command, -1, failureOutput(error));
    }
  }

  /** Learns of the end through the backend's hidden channel. */
  async #follow(command: TrackedCommand, token: CommandTrackingToken): Promise<void> {
    command.task.completionTracking = token;
    const update = await followCommand(this.#backend, this.#record.ptyId, token, command.ended);
    if (!update || command.ended.aborted) return;
    if (update === 'lost') {
      this.#finish(command, undefined, withTrackingFailure(this.#readOutput(command).output));
      return;
    }
    if (update.output !== undefined) command.task.capturedOutput = update.output;
    if (update.cwd !== undefined || update.homeDir !== undefined) this.#onDirectoriesReported();
    await this.#windows.settle(command);
    this.#finish(command, update.exitCode);
  }

  /** Takes note of what users and tools type into the tab. */
  noteInput(input: string): void {
    if (this.#active) this.#unreportedEnds.beforeInput(this.#active);
    const endsLine = this.shell.line.noteInput(input);
    this.#screen.signs.noteInput(input);
    const command = this.#active;
    if (!endsLine || !command?.isTyped || command.reader === 'prompt file') return;
    // An unknown shell has not taken the command, and what it takes from now on may be this input.
    if (!command.isAccepted && command.reader === 'line editor') this.#finish(command, undefined);
    else if (input.includes('\x03')) this.#unreportedEnds.afterInterrupt(command);
  }

  /** Takes note of output as users see it, which ends at the given offset. */
  hear(text: string, endOffset: number): void {
    this.#active?.hear(text, endOffset);
  }

  /** The tab's own shell reports what it does; in the tab's output that came at the given offset. */
  shellReported(report: ShellReport, offset: number): void {
    const { state } = this.shell;
    const command = this.#active;
    switch (report.event) {
      case 'line': {
        const isKeptOut = state.isCommandSent && report.isBegun;
        state.lineIsRead(report);
        if (!command?.isTyped) return;
        if (isKeptOut) {
          this.shell.line.hasPendingText = true;
          command.isKeptOut();
          this.#retry();
        } else command.lineBegins(report.lines);
        return;
      }
      case 'edit':
        state.awaitsKeys(report);
        return;
      case 'preexec':
        state.commandBegins(report.lines);
        this.shell.line.commandBegins();
        command?.lineRuns(report.lines, offset);
        return;
      case 'end':
        command?.outputEnds(report, offset);
        return;
      case 'precmd': {
        state.prompts(report, offset);
        this.shell.line.promptBegins();
        const exitCode = command?.exitCodeIn(report) ?? undefined;
        if (exitCode !== 'none') this.#reportEnd({ exitCode, offset });
      }
    }
  }

  /** A line of the output reports the end of a task. Anything may print one that names none. */
  taskReported(taskId: string | undefined, end: ReportedEnd): void {
    if (taskId === this.active?.id) this.#reportEnd(end);
  }

  /** Ends the running command once the screen shows everything that came before the report. */
  #reportEnd(end: ReportedEnd): void {
    const command = this.#active;
    // The next report may come before the screen is ready, and is of what somebody else has run.
    if (!command?.isTyped || command.reportedEnd) return;
    command.reportedEnd = end;
    // What has been typed ahead runs before the screen is ready, and may lead elsewhere. The shell may have begun with it.
    if (!command.isForeign) command.endPlace = { ...this.shell.place, shell: 'own' };
    const finish = () => this.#finish(command, end.exitCode);
    if (this.shell.isWindows) void this.#windows.promptFollows(command, this.shell.state).then(finish);
    else if (command.reader === 'line editor')
      this.#screen.afterWrites(() => this.#promptShows().then(finish));
    else this.#screen.afterWrites(finish);
  }

  /** Others than the tab's own shell tell that they await a line before they show the prompt, by which an answer is read. */
  #promptShows(): Promise<void> {
    const { line } = this.shell;
    const isShown = () =>
      line.prompt !== undefined || (!this.#screen.isAlternate && this.#screen.cursorColumn > 0);
    return this.#screen.until(isShown, PROMPT_TEXT_MS);
  }

  #readOutput(command: TrackedCommand): CommandOutput {
    if (command.task.displayMode) return this.#windows.readOutput(command);
    const result = command.readOutput();
    const isOpen =
      command.isForeign && isStatementOpen(this.shell.line.knownPrompt, this.#screen.lineBeforeCursor);
    return isOpen ? { ...result, output: `${result.output}\n${OPEN_STATEMENT}`.trimStart() } : result;
  }

  /** The first of all reports of a command's end counts. */
  #finish(command: TrackedCommand, exitCode: number | undefined, given?: CommandOutput): void {
    if (command.ended.aborted) return;
    const { task, onFinished } = command;
    this.#end(command, 'finished', exitCode, given ?? this.#readOutput(command));
    this.#windows.showEnd(task);
    if (task.suppressFinishCallback) return;
    try {
      onFinished?.(resultOf(task));
    } catch (error) {
      log.warn(`The finish callback of command ${task.id} failed:`, error);
    }
  }

  #end(
    command: TrackedCommand,
    status: 'finished' | 'aborted',
    exitCode: number | undefined,
    output: Partial<CommandOutput> = {},
  ): void {
    if (this.#active === command) this.#active = undefined;
    if (this.#hasStarted(command)) this.#learnPlace(command, output.output);
    command.end(status, exitCode, output);
    this.#forgetOldest(command);
  }

  /** Where a command has thrown its chat out of another shell, that knows of the other one alone. */
  #learnPlace({ chatId, endPlace = this.shell.place, isForeign, task }: TrackedCommand, output = ''): void {
    if (!chatId) return;
    const { session, sentLines } = endPlace;
    const isThrownOut =
      isForeign &&
      (endPlace.shell === 'own' ||
        (ENDING_SCRIPT.test(task.command) && endPlace.promptName?.includes('@')) ||
        CONNECTION_END.test(output.slice(-END_LENGTH)));
    // Where that leads may show before the tab's own shell reports its prompt.
    if (isForeign && LEAVING_COMMAND.test(task.command)) this.chats.learn(chatId, { session, sentLines });
    else if (!isThrownOut) this.chats.learn(chatId, endPlace);
  }

  #forgetOldest(latest: TrackedCommand): void {
    let length = 0;
    for (const { task } of this.#commands.values()) length += task.output.length;
    for (const [id, command] of this.#commands) {
      if (command === latest || (length <= MAX_ENDED_LENGTH && this.#commands.size <= MAX_ENDED_TASKS))
        return;
      this.#commands.delete(id);
      length -= command.task.output.length;
    }
  }

  /** The running command ends with its session, without a call to its finish callback. */
  sessionEnded(exitCode: number): void {
    this.shell.ended();
    if (!this.#active) return;
    if (this.#hasStarted(this.#active))
      this.#end(this.#active, 'aborted', exitCode, { output: this.#active.readStreamed() });
    else this.#end(this.#active, 'aborted', -1, { output: ENDED_BEFORE_START });
  }

  #hasStarted(command: TrackedCommand): boolean {
    return command.isTyped || this.#backend.executeCommand !== undefined;
  }

  /** The tab is gone, and its commands with it. */
  dispose(): void {
    this.#isClosed = true;
    this.#commands.clear();
    this.#active?.close();
    this.#active = undefined;
  }

  /** Waits for a command's end, its caller's abort or skip, or the time limit, whichever comes first. */
  async wait(taskId: string, options: RunCommandOptions): Promise<TerminalCommandResult> {
    const command = this.#commands.get(taskId);
    if (!command) throw new UnknownTask(taskId);
    const { task, ended } = command;
    const suppresses = options.suppressFinishCallback && !ended.aborted;
    if (suppresses) task.suppressFinishCallback = true;

    const reason = await waitForCommandEnd(ended, options);
    const { line } = this.shell;
    // Nobody would expect it to begin once it is out of sight.
    if (reason === 'skipped' && !this.#hasStarted(command) && (line.hasPendingText || line.isContinued))
      this.#fail(command, new BegunLineStands(line.begunText));
    if (reason === 'timed-out') this.#unreportedEnds.outlastedWait(command);
    if (reason === 'ended' || ended.aborted) {
      if (this.#isClosed) throw new UnknownTask(taskId);
      if (command.refusal) throw command.refusal;
      return resultOf(task);
    }
    if (suppresses) delete task.suppressFinishCallback;
    if (reason === 'aborted') this.#abort(command, options.interruptOnAbort ?? true);
    const wentOn = this.#active === command;
    return {
      outcome: reason,
      ...UNFINISHED[reason],
      ...(wentOn && { unseen: 'went-on' }),
      history_command_match_id: taskId,
    };
  }

  #abort(command: TrackedCommand, interrupts: boolean): void {
    if (this.#hasStarted(command) && !interrupts) return;
    if (command.isTyped) void this.#interrupt(command);
    // A command that is still to be typed goes with its caller: nobody would expect it to start later.
    this.#end(command, 'aborted', -2);
  }

  /** Waits until the tab's own shell has taken the command that it was sent. */
  async untilTaken(limitMs = LAUNCH_LIMIT_MS): Promise<void> {
    await this.#screen.until(() => !this.shell.state.isTakingCommand, limitMs);
  }

  /**
   * While the shell takes the command, an interrupt would leave it waiting for the rest. One that comes while it starts
   * the first program may reach neither.
   */
  async #interrupt(command: TrackedCommand): Promise<void> {
    const { state } = this.shell;
    const line = (state.lines ?? 0) + (command.isAccepted ? 0 : 1);
    const isLaunched = command.reader !== 'own shell' || command.runsForMs > LAUNCH_MS;
    if (state.isTakingCommand) {
      await this.untilTaken();
      if (state.isPrompting) return;
    }
    this.shell.interrupt();
    if (isLaunched) return;
    const runs = () => state.isRunning && state.lines === line;
    await this.#screen.until(() => runs() || state.isPrompting, LAUNCH_LIMIT_MS);
    if (!runs()) return;
    await sleep(LAUNCH_MS, undefined, { ref: false });
    if (runs()) this.shell.interrupt();
  }
}

function failureOutput(error: unknown): CommandOutput {
  return wholeOutput(`Error: ${messageOf(error)}`);
}

function outcomeOf({ status, exitCode }: TerminalCommandTask): WaitOutcome {
  if (status === 'finished') return 'finished';
  return exitCode === UNFINISHED.aborted.exitCode ? 'aborted' : 'session-ended';
}

function resultOf(task: TerminalCommandTask): TerminalCommandResult {
  const { id, status, output, exitCode, captureStatus, isInOwnShell } = task;
  const sessionEnded = status === 'aborted' && exitCode === -1;
  const unseen = sessionEnded ? 'session-ended' : exitCode === undefined && 'unreported';
  return {
    outcome: outcomeOf(task),
    stdoutDelta: output,
    exitCode: exitCode ?? -1,
    ...(unseen && { unseen }),
    history_command_match_id: id,
    ...(captureStatus && { captureStatus }),
    ...(isInOwnShell && { isInOwnShell }),
  };
}
