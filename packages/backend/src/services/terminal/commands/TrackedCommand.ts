import { randomUUID } from 'node:crypto';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { CapturedText, ScreenCapture } from '../output/ScreenCapture.ts';
import {
  type CommandOutput,
  plainText,
  resolveCommandOutput,
  stripEchoedCommand,
  wholeOutput,
} from './commandOutput.ts';
import type { TerminalCommandResult, TerminalCommandTask } from './commandTasks.ts';

/** What a shell prints when its line editor has taken a line. */
const LINE_ACCEPTED = '\x1b[?2004l';

/** How long a shell may take to start a command's first program once it has announced the command. */
const LAUNCH_MS = 200;

/** The tail of an output that the tab does not show that is kept, in UTF-16 code units. */
const MAX_HIDDEN_LENGTH = 200_000;

export interface ReportedEnd {
  exitCode: number | undefined;
  /** Where in the tab's output the report came; the prompt follows. */
  offset: number;
}

/** One command on its way through a tab. */
export class TrackedCommand {
  readonly task: TerminalCommandTask;
  onFinished: ((result: TerminalCommandResult) => void) | undefined;
  /** What the shell has reported while the screen may still lag behind. */
  reportedEnd: ReportedEnd | undefined;
  readonly #ring: RingBufferView;
  readonly #ended = new AbortController();
  /** Only a shell that has taken the typed line can report the command's end. */
  #progress: 'waiting' | 'typed' | 'accepted' = 'waiting';
  #begunAtMs = Number.POSITIVE_INFINITY;
  /** Whether Ctrl-C may have kept the shell from running it; zsh then reports the exit code of the command before. */
  mayBeCancelled = false;
  /** Whether an interrupt may be left over from before, for which bash breaks the line once more. */
  followsInterrupt = false;
  #capture: ScreenCapture | undefined;
  /** The offset at which the command's output begins. */
  #streamStart: number;
  /** The last of the echo; what follows it may be split between two chunks. */
  #echoEnd = '';
  #endsInPrompt = false;
  /** What the tab has received while it showed a transcript in its place. */
  #hiddenOutput = '';

  constructor(command: string, type: TerminalCommandTask['type'], ring: RingBufferView) {
    this.#ring = ring;
    this.#streamStart = ring.offset;
    // While the command runs, its output is read from what the tab keeps anyway: following a flood costs nothing.
    let finalOutput: string | undefined;
    const readStreamed = () => (this.task.displayMode ? this.#hiddenOutput : this.#readKept());
    this.task = {
      id: randomUUID(),
      command,
      wireCommand: command,
      type,
      status: 'running',
      startOffset: ring.offset,
      startTime: Date.now(),
      get output() {
        return finalOutput ?? readStreamed();
      },
      set output(text) {
        finalOutput = text;
      },
    };
  }

  #readKept(): string {
    if (!this.isTyped) return '';
    const text = this.#ring.contentFrom(this.#streamStart);
    const after = this.#ring.offset - (this.reportedEnd?.offset ?? this.#ring.offset);
    return after > 0 ? text.slice(0, -after) : text;
  }

  /** Fires when the command has ended, in whatever way. */
  get ended(): AbortSignal {
    return this.#ended.signal;
  }

  get isTyped(): boolean {
    return this.#progress !== 'waiting';
  }

  /** Whether it was typed at the prompt of the shell that reports. */
  get isTakenNext(): boolean {
    return this.#capture?.isTakenNext === true;
  }

  get isAccepted(): boolean {
    return this.#progress === 'accepted';
  }

  /** The command is about to be typed; `reportsAcceptance` says whether the shell tells when it has taken it. */
  typed(wireCommand: string, capture: ScreenCapture, reportsAcceptance: boolean): void {
    this.#capture = capture;
    this.#progress = reportsAcceptance ? 'typed' : 'accepted';
    this.#streamStart = this.#ring.offset;
    this.task.wireCommand = wireCommand;
    this.task.startAbsLine = capture.startLine;
    this.task.startOffset = this.#ring.offset;
  }

  /** The command has gone to the shell by another way than the terminal. */
  requested(displayMode: TerminalCommandTask['displayMode']): void {
    this.#progress = 'accepted';
    this.#streamStart = this.#ring.offset;
    this.task.startOffset = this.#ring.offset;
    if (displayMode) this.task.displayMode = displayMode;
  }

  /** Takes note of output as users see it, which ends at the given offset. */
  hear(text: string, endOffset: number): void {
    if (!this.isTyped) return;
    this.task.lastOutputAtMs = Date.now();
    if (this.task.displayMode) this.#hiddenOutput = (this.#hiddenOutput + text).slice(-MAX_HIDDEN_LENGTH);
    if (this.isAccepted) return;
    const recent = this.#echoEnd + text;
    const accepted = recent.indexOf(LINE_ACCEPTED);
    if (accepted < 0) {
      this.#echoEnd = recent.slice(1 - LINE_ACCEPTED.length);
      return;
    }
    this.#progress = 'accepted';
    // The lines of a group are echoed one by one; they are found and dropped at the end.
    if (this.#capture?.isGroup) return;
    this.#streamStart = endOffset - (recent.length - accepted - LINE_ACCEPTED.length);
  }

  /** The tab's shell begins a command, which can only be this one when nobody has sent a line since. */
  began(): void {
    if (this.#progress === 'typed') this.#progress = 'accepted';
    this.#begunAtMs = Math.min(this.#begunAtMs, performance.now());
  }

  /** Whether the shell has announced that it runs the command. */
  get hasBegun(): boolean {
    return this.#begunAtMs < Number.POSITIVE_INFINITY;
  }

  /** Somebody has sent Ctrl-C. */
  interrupted(): void {
    if (performance.now() < this.#begunAtMs + LAUNCH_MS) this.mayBeCancelled = true;
  }

  /** A shell that reports nothing shows its prompt again, at that column; so many lines reach from there to the cursor. */
  promptShown(lines: number, column: number): void {
    this.#endsInPrompt = true;
    this.#capture?.promptReached(column, 1 - lines);
  }

  /** What the command has printed so far. */
  readOutput(): CommandOutput {
    const result = this.#readOutput();
    return this.followsInterrupt ? { ...result, output: result.output.replace(/^\n/, '') } : result;
  }

  #readOutput(): CommandOutput {
    const captured = this.readScreen();
    if (captured) return resolveCommandOutput(this.task, captured, this.#endsInPrompt);
    // Without a report the stream may be a program's painting of the output, and it leaves out what it likes.
    const isWhole =
      this.reportedEnd?.exitCode !== undefined &&
      this.#ring.contentFrom(this.#streamStart).length === this.#ring.offset - this.#streamStart;
    const output = this.readStreamed();
    return isWhole ? wholeOutput(output) : { output, captureStatus: 'partial' };
  }

  /** The same from the stream alone, which never lags. */
  readStreamed(): string {
    const text = plainText(this.task.output);
    const output = this.#endsInPrompt ? text.replace(/[^\n]*$/, '') : text;
    const hasEcho = this.#streamStart === this.task.startOffset || this.#capture?.isGroup;
    return stripEchoedCommand(output.replace(/^\n/, ''), hasEcho ? this.task.wireCommand : '');
  }

  /** What the command has left on the screen, if it was typed there. */
  readScreen(): CapturedText | undefined {
    return this.#capture?.read();
  }

  end(
    status: 'finished' | 'aborted',
    exitCode: number | undefined,
    { output, captureStatus }: Partial<CommandOutput>,
  ): void {
    const { task } = this;
    task.output = output ?? task.output;
    if (captureStatus) task.captureStatus = captureStatus;
    task.status = status;
    task.endTime = Date.now();
    if (exitCode !== undefined) task.exitCode = exitCode;
    task.endOffset = task.startOffset + task.output.length;
    this.close();
  }

  /** Lets go of the screen and of whoever waits: the record of a command outlives them, and would keep their memory. */
  close(): void {
    this.#capture?.dispose();
    this.#capture = undefined;
    this.onFinished = undefined;
    this.#ended.abort();
  }
}
