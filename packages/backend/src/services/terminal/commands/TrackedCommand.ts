import { randomUUID } from 'node:crypto';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { CapturedText, ScreenCapture } from '../output/ScreenCapture.ts';
import type { ShellReport } from '../shell/shellIntegrationMarkers.ts';
import type { CommandPlace } from './CommandPlace.ts';
import {
  type CommandOutput,
  plainText,
  resolveCommandOutput,
  stripEchoedCommand,
  wholeOutput,
} from './commandOutput.ts';
import type { TerminalCommandResult, TerminalCommandTask } from './commandTasks.ts';
import type { LineReader } from './LineReader.ts';
import { readPaintedOutput } from './paintedOutput.ts';

/** What an unknown shell prints when its line editor has taken a line. */
const LINE_ACCEPTED = '\x1b[?2004l';
/** The same of one that marks its prompts, and leaves its editor also for lines that it refuses. */
const LINE_RUNS_MARK = '\x1b]133;C';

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
  /** The chat for which it runs. */
  chatId: string | undefined;
  /** What the shell has reported while the screen may still lag behind. */
  reportedEnd: ReportedEnd | undefined;
  /** Where the tab stood then. */
  endPlace: CommandPlace | undefined;
  readonly #ring: RingBufferView;
  readonly #ended = new AbortController();
  /** Why it has not been typed, and never will be. */
  refusal: Error | undefined;
  /** Who has read it. */
  #reader: LineReader | undefined;
  /** Its number among the lines of the tab's own shell, once that has begun to read it. */
  #lineNumber: number | undefined;
  #acceptance = LINE_ACCEPTED;
  /** Whether the reader has taken the typed line, before which no report can be of this command. */
  #isAccepted = false;
  #runsSinceMs = Number.POSITIVE_INFINITY;
  /** Whether an interrupt may be left over from before, for which bash breaks the line once more. */
  followsInterrupt = false;
  /** Whether it surely comes back to a prompt, however long it is silent. */
  returnsToPrompt = false;
  #capture: ScreenCapture | undefined;
  /** The offset at which the command's output begins. */
  #streamStart: number;
  /** The last of the echo; what follows it may be split between two chunks. */
  #echoEnd = '';
  #endsInPrompt = false;
  /** Whether the prompt cannot be told from an output that may stand before it. */
  #mayMissLine = false;
  /** Where the output ends, if the shell tells that before it prompts. */
  #streamEnd: number | undefined;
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
    const after = this.#ring.offset - (this.#streamEnd ?? this.reportedEnd?.offset ?? this.#ring.offset);
    return after > 0 ? text.slice(0, -after) : text;
  }

  /** Fires when the command has ended, in whatever way. */
  get ended(): AbortSignal {
    return this.#ended.signal;
  }

  get isTyped(): boolean {
    return this.#reader !== undefined;
  }

  get reader(): LineReader | undefined {
    return this.#reader;
  }

  /** Whether another shell than the tab's own has read it. */
  get isForeign(): boolean {
    return this.#reader === 'line editor' || this.#reader === 'plain reader';
  }

  get isAccepted(): boolean {
    return this.#isAccepted;
  }

  /** The command is about to be typed. */
  typed(reader: LineReader, wireCommand: string, capture: ScreenCapture, isAtMarkedPrompt = false): void {
    this.#capture = capture;
    if (isAtMarkedPrompt) this.#acceptance = LINE_RUNS_MARK;
    this.#reader = reader;
    this.#isAccepted = reader === 'plain reader';
    this.#streamStart = this.#ring.offset;
    this.task.isInOwnShell = reader === 'own shell';
    this.task.wireCommand = wireCommand;
    this.task.startAbsLine = capture.startLine;
    this.task.startOffset = this.#ring.offset;
  }

  /** The shell has not taken it, because somebody has begun the line. */
  isKeptOut(): void {
    this.#reader = undefined;
  }

  /** The command has gone to the shell by another way than the terminal. */
  requested(reader: LineReader, displayMode?: TerminalCommandTask['displayMode']): void {
    this.#reader = reader;
    this.#isAccepted = true;
    this.#streamStart = this.#ring.offset;
    this.task.startOffset = this.#ring.offset;
    if (displayMode) this.task.displayMode = displayMode;
  }

  /** Takes note of output as users see it, which ends at the given offset. */
  hear(text: string, endOffset: number): void {
    if (!this.isTyped) return;
    this.task.lastOutputAtMs = Date.now();
    if (this.task.displayMode) this.#hiddenOutput = (this.#hiddenOutput + text).slice(-MAX_HIDDEN_LENGTH);
    if (this.#isAccepted || this.#reader !== 'line editor') return;
    const recent = this.#echoEnd + text;
    const accepted = recent.indexOf(this.#acceptance);
    if (accepted < 0) {
      this.#echoEnd = recent.slice(1 - this.#acceptance.length);
      return;
    }
    this.#isAccepted = true;
    this.#streamStart = endOffset - (recent.length - accepted);
  }

  /** The tab's own shell begins to read the command, after so many other lines. */
  lineBegins(linesBefore = 0): void {
    if (!this.#isAccepted || this.#reader === 'pipe') this.#lineNumber = linesBefore + 1;
  }

  /** It begins to run its line of that number; the output up to there is not the command's. */
  lineRuns(lineNumber: number | undefined, offset: number): void {
    if (this.#lineNumber === undefined || lineNumber !== this.#lineNumber) return;
    this.#isAccepted = true;
    this.#streamStart = offset;
    this.#runsSinceMs = performance.now();
  }

  outputEnds(report: ShellReport, offset: number): void {
    if (this.exitCodeIn(report) !== 'none') this.#streamEnd = offset;
  }

  /** How long the tab's own shell has been running it; negative before that. */
  get runsForMs(): number {
    return performance.now() - this.#runsSinceMs;
  }

  /**
   * The exit code that a report holds for this command, as "none" when the report is of another line. Before the
   * command has run, a new prompt means that the shell could not read it, or that somebody has cancelled it.
   */
  exitCodeIn({ lines, exitCode }: ShellReport): number | undefined | 'none' {
    if (this.#reader !== 'own shell' && this.#reader !== 'pipe') return this.#isAccepted ? exitCode : 'none';
    if (this.#lineNumber === undefined || lines === undefined) return 'none';
    if (lines < this.#lineNumber) return this.#isAccepted ? 'none' : exitCode || undefined;
    return lines === this.#lineNumber ? exitCode : undefined;
  }

  /** A shell that reports nothing shows its prompt again, at that column; so many lines reach from there to the cursor. */
  promptShown(lines: number, column: number, isKnown = true): void {
    this.#endsInPrompt = true;
    this.#mayMissLine = !isKnown;
    this.#capture?.endsAtPrompt(column, 1 - lines);
  }

  /** What the command has printed so far. */
  readOutput(): CommandOutput {
    const result = this.#readOutput();
    if (this.#mayMissLine) result.captureStatus = 'partial';
    return this.followsInterrupt ? { ...result, output: result.output.replace(/^\n/, '') } : result;
  }

  #readOutput(): CommandOutput {
    const captured = this.readScreen();
    const hasKnownEnd = this.#endsInPrompt || this.reportedEnd !== undefined;
    if (captured) return resolveCommandOutput(this.task, captured, hasKnownEnd);
    // Without a report the stream may be a program's painting of the output, and it leaves out what it likes.
    const isWhole =
      this.reportedEnd?.exitCode !== undefined &&
      this.#ring.contentFrom(this.#streamStart).length === this.#ring.offset - this.#streamStart;
    const painted = isWhole || !hasKnownEnd ? undefined : this.#capture?.readPainted();
    if (painted) return readPaintedOutput(painted, this.task.wireCommand);
    const output = this.readStreamed();
    return isWhole ? wholeOutput(output) : { output, captureStatus: 'partial' };
  }

  /** The same from the stream alone, which never lags. */
  readStreamed(): string {
    const text = plainText(this.task.output);
    const output = this.#endsInPrompt ? text.replace(/[^\n]*$/, '') : text;
    const hasEcho = this.#streamStart === this.task.startOffset;
    return stripEchoedCommand(output.replace(/^\n/, ''), hasEcho ? this.task.wireCommand : '');
  }

  get typedLine(): number {
    return this.#capture?.typedLine ?? -1;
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
