import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import { withoutPrompt } from '../shell/prompts.ts';
import type { ShellActivity } from '../shellActivity.ts';
import type { TerminalBackend } from '../TerminalBackend.ts';
import { typeText } from '../typeText.ts';
import { CommandLine } from './CommandLine.ts';
import { type CommandPlace, findMove } from './CommandPlace.ts';
import type { RunCommandOptions } from './commandTasks.ts';
import { ForeignLine } from './ForeignLine.ts';
import { type LineReader, whoReadsNext } from './LineReader.ts';
import { leadsAway } from './leadsAway.ts';
import { OwnShellLine } from './OwnShellLine.ts';
import { PipeLine } from './PipeLine.ts';
import { ShellState } from './ShellState.ts';
import { BegunLineStands, RefusedCommand, refuseBusy, type TabLine } from './TabLine.ts';
import type { TrackedCommand } from './TrackedCommand.ts';

/** How long a command waits for start files; whoever waits for it gives up a little later. */
const START_UP_LIMIT_MS = 100_000;
/** The same where another shell seems to have taken over, until the tab's own reports its first prompt after all. */
const HANDED_OVER_LIMIT_MS = 3000;
/** How long after a shell's start nobody need know which of its start files' programs has the keys. */
const STARTING_MS = 30_000;
/** How long a command waits for a line that somebody has begun. */
const LINE_LIMIT_MS = 30_000;
/** How long a command waits for the end of what runs in the tab. */
const PROGRAM_LIMIT_MS = 10_000;
/** The same where it goes on showing a text without a line end, or has the whole screen: it waits for its user. */
const ASKING_LIMIT_MS = 1500;

const STILL_STARTING =
  "The tab's shell is still running its start files and has shown no prompt. Nothing was run. They may wait for an answer: look at the tab.";

const NO_PROMPT_FILE =
  'The PowerShell of this tab takes commands from a file, which cannot be written now. Nothing was run.';

/** While the command waited, the tab has gone to another place than it was meant for. */
export class MovedTab extends RefusedCommand {
  constructor({ shell, directory }: CommandPlace) {
    const where = shell === 'own' && directory ? ` Its shell stands in ${directory} now.` : '';
    super(
      'While this command waited, somebody has run a line in the terminal tab, or a connection has ended, which may have led ' +
        `to another directory, machine or program.${where} Nothing was run. Look at the tab, and run the command again if it ` +
        'still fits.',
    );
  }
}

type LineWait = Pick<RunCommandOptions, 'lineLimitMs' | 'onBegunLine' | 'place'>;

/** The shell of a tab, and how a command comes to whoever reads the next line there. */
export class TabShell {
  readonly state = new ShellState();
  readonly line: CommandLine;
  readonly own: OwnShellLine;
  readonly foreign: ForeignLine;
  readonly #pipe: PipeLine;
  readonly #tab: TabLine;
  /** Whether the tab has a shell or connection now. */
  #hasSession = false;
  /** How many it has had. */
  #sessions = 0;
  #startedAtMs = 0;

  constructor(
    record: Readonly<TerminalRecord>,
    backend: TerminalBackend,
    screen: HeadlessScreen,
    ring: RingBufferView,
  ) {
    this.line = new CommandLine(screen, this.state, ring);
    const write = (keys: string) => typeText(backend, record.ptyId, keys);
    this.#tab = { record, backend, screen, ring, state: this.state, line: this.line, write };
    this.own = new OwnShellLine(this.#tab);
    this.foreign = new ForeignLine(this.#tab);
    this.#pipe = new PipeLine(this.#tab);
  }

  get screen(): HeadlessScreen {
    return this.#tab.screen;
  }

  get isWindows(): boolean {
    return this.#tab.record.remoteOs === 'windows';
  }

  get reader(): LineReader {
    const { backend, record } = this.#tab;
    if (backend.hasTerminal?.(record.ptyId) === false) return 'pipe';
    return whoReadsNext(this.state, this.#tab.screen, this.line, this.isWindows);
  }

  /** Whether what is typed next begins a line at a prompt. */
  get awaitsLine(): boolean {
    return this.#hasSession && this.reader !== 'program' && this.line.isUntouched;
  }

  started(): void {
    this.#hasSession = true;
    this.#sessions++;
    this.#startedAtMs = performance.now();
    this.state.sessionStarted();
    this.line.sessionStarted();
    this.foreign.sessionStarted();
  }

  ended(): void {
    this.#hasSession = false;
    this.#tab.screen.signs.leaveLineEditor();
  }

  /**
   * Resolves when a command can be typed, with who will read it. Fails when it would come to the wrong place, or into a line
   * that somebody has begun and does not send off in time.
   */
  async prepare(
    signal: AbortSignal,
    { lineLimitMs = LINE_LIMIT_MS, onBegunLine, place }: LineWait,
  ): Promise<LineReader> {
    const { backend, record } = this.#tab;
    const refusal = backend.getCommandRefusal?.(record.ptyId);
    if (refusal) throw new RefusedCommand(refusal);
    await this.#starts(signal);
    const meant = place ?? this.place;
    const endMs = performance.now() + lineLimitMs;
    let isAwaited = false;
    while (!signal.aborted) {
      await this.#typingPauses(endMs, signal);
      const { inputs } = this.line;
      const { promptOffset } = this.state;
      const isChanged = () => this.line.inputs !== inputs || this.state.promptOffset !== promptOffset;
      try {
        const reader = await this.#findReader(signal);
        // What somebody has typed just before may have begun a program meanwhile.
        if (this.reader !== reader || isChanged()) continue;
        if (findMove(meant, this.place)) throw new MovedTab(this.place);
        if (isAwaited) onBegunLine?.(false);
        return reader;
      } catch (error) {
        if (!(error instanceof BegunLineStands) || performance.now() > endMs) throw error;
        if (!isAwaited) onBegunLine?.(true);
        isAwaited = true;
        await this.#tab.screen.until(isChanged, endMs - performance.now(), signal);
      }
    }
    return 'program';
  }

  /** Where a command would run now. */
  get place(): CommandPlace {
    const { backend, record, state } = this.#tab;
    const shell = this.#readingShell;
    const isAtOtherPrompt = typeof shell === 'number' && this.reader !== 'program';
    return {
      session: this.#sessions,
      shell,
      ...(isAtOtherPrompt && {
        program: backend.getForegroundCommand?.(record.ptyId)?.join(' '),
        promptName: this.line.promptName,
        cutOffs: this.screen.signs.cutOffs,
      }),
      directory: state.directory ?? backend.getCwd(record.ptyId),
      sentLines: this.line.sentLines,
    };
  }

  get #readingShell(): CommandPlace['shell'] {
    const { state, line } = this;
    if (state.isPrompting || this.#tab.backend.executeCommand) return 'own';
    if (!this.#hasSession || !state.hasPrompted || state.holdsLine) return undefined;
    const isRead = line.isReadElsewhere || (!line.isContinued && this.reader !== 'program');
    return isRead || this.#isLedAway ? state.promptOffset : undefined;
  }

  /** Whether the tab's own shell runs what leads to another machine or account, which may have yet to be reached. */
  get #isLedAway(): boolean {
    const { backend, record, screen } = this.#tab;
    const running = backend.getForegroundCommand?.(record.ptyId) ?? [];
    // Some systems tell no more than a name.
    return leadsAway(
      running.length > 1 ? running : withoutPrompt(screen.signs.runningLine).trim().split(/\s+/),
    );
  }

  async #findReader(signal: AbortSignal): Promise<LineReader> {
    await this.#programEnds(signal);
    const { reader, line } = this;
    if (reader === 'program' && line.isContinued) throw new BegunLineStands(line.begunText);
    if (reader === 'program') throw refuseBusy(this.#tab);
    if (reader === 'own shell') await this.own.prepare(signal);
    else if (reader === 'prompt file') await this.#showsBarePrompt(signal);
    else if (reader !== 'pipe') await this.foreign.prepare(reader, signal);
    return reader;
  }

  /** `onNextPrompt` is called when an unknown shell asks for another line, with the exit code if it tells that. */
  type(command: TrackedCommand, reader: LineReader, onNextPrompt: (exitCode?: number) => void): void {
    if (reader === 'own shell') this.own.type(command);
    else if (reader === 'prompt file') throw new RefusedCommand(NO_PROMPT_FILE);
    else if (reader === 'pipe') this.#pipe.type(command);
    else this.foreign.type(command, reader, onNextPrompt);
  }

  /** An old PowerShell looks for a command at its next prompt, so the Enter that asks for that must run nothing else. */
  async #showsBarePrompt(signal: AbortSignal): Promise<void> {
    const { screen } = this.#tab;
    const { line } = this;
    const isBare = () => /^PS .+> ?$/.test(screen.lineBeforeCursor) && screen.isEmptyBelowCursor;
    const isFree = () => isBare() && (!line.hasPendingText || line.isPromptAlone);
    await screen.until(isFree, PROGRAM_LIMIT_MS, signal);
    if (isFree() || signal.aborted) return;
    throw line.hasPendingText ? new BegunLineStands(line.begunText) : refuseBusy(this.#tab);
  }

  /**
   * What the tab's shell does by its processes, where it waits for a line without a report, as other shells do and one
   * that has taken its place; undefined where it does not.
   */
  async silentPrompt(): Promise<ShellActivity | undefined> {
    const { reader } = this;
    const isPrompting = reader === 'line editor' || (reader === 'plain reader' && this.line.isAtShellPrompt);
    const activity = isPrompting ? await this.#getActivity() : undefined;
    return activity?.hasKeys && activity.shell ? activity : undefined;
  }

  /** Whether the keys are known to go to a shell, the tab's own or one within it, whatever the screen shows. */
  async isReadByShell(): Promise<boolean> {
    return (await this.#getActivity())?.shell !== undefined;
  }

  async #getActivity(): Promise<ShellActivity | undefined> {
    const { backend, record } = this.#tab;
    return backend.getActivity?.(record.ptyId).catch(() => undefined);
  }

  interrupt(): void {
    this.line.noteInput('\x03');
    this.#tab.write('\x03');
  }

  /** Waits for the tab's own shell to prompt; false when something else is known to read the next line still. */
  async untilOwnPrompt(limitMs: number, signal?: AbortSignal): Promise<boolean> {
    const { state } = this;
    const isTaken = () => this.#hasSession && state.hasPrompted && !state.isPrompting;
    await this.#tab.screen.until(() => !isTaken(), limitMs, signal);
    return !isTaken();
  }

  /** Start files may also hand over to another shell, which reports nothing but prompts all the same. */
  get #hasPrompted(): boolean {
    const { backend, record, screen } = this.#tab;
    return (
      this.state.hasPrompted ||
      backend.hasShellIntegration?.(record.ptyId) !== true ||
      screen.isEditingLine ||
      this.line.prompt !== undefined
    );
  }

  /** Whether a program that has the keys now belongs to the start files, as far as that can be known. */
  get isStarting(): boolean {
    return this.#hasSession && !this.#hasPrompted && !this.#tab.screen.signs.hasLineEditor;
  }

  /** Waits for the start files of a new shell, unless they wait for their user. One may be on its way where the last has ended. */
  async untilStarted(signal?: AbortSignal): Promise<void> {
    const { record, screen } = this.#tab;
    const isComing = () => !this.#hasSession && record.runtimeState !== 'exited';
    await screen.until(() => !isComing(), PROGRAM_LIMIT_MS, signal);
    const limitMs = this.#startedAtMs + STARTING_MS - performance.now();
    await this.#untilOrAsked(() => !this.isStarting, limitMs, signal);
  }

  /** Start files are waited for, since a line typed meanwhile may answer something that they ask. */
  async #starts(signal: AbortSignal): Promise<void> {
    const { screen } = this.#tab;
    const hasStarted = () => this.#hasSession && this.#hasPrompted;
    // Where one has edited a line, whatever runs now was typed there.
    const isHandedOver = () => this.#hasSession && screen.signs.hasLineEditor;
    await screen.until(hasStarted, isHandedOver() ? HANDED_OVER_LIMIT_MS : START_UP_LIMIT_MS, signal);
    if (!hasStarted() && !isHandedOver() && !signal.aborted) throw new RefusedCommand(STILL_STARTING);
  }

  async #typingPauses(endMs: number, signal: AbortSignal): Promise<void> {
    const { line } = this;
    while (line.pausesInMs > 0 && !signal.aborted) {
      if (performance.now() > endMs) throw new BegunLineStands(line.begunText);
      await this.#tab.screen.until(() => line.pausesInMs === 0, line.pausesInMs, signal);
    }
  }

  async #programEnds(signal: AbortSignal): Promise<void> {
    await this.#untilOrAsked(() => this.reader !== 'program', PROGRAM_LIMIT_MS, signal);
  }

  /** Waits for the end of what runs in the tab, unless that seems to wait for its user. */
  async #untilOrAsked(hasEnded: () => boolean, limitMs: number, signal?: AbortSignal): Promise<void> {
    const { screen } = this.#tab;
    const readQuestion = () => (screen.isAlternate ? 'the whole screen' : screen.textAtCursor);
    const endMs = performance.now() + limitMs;
    while (!hasEnded() && !signal?.aborted && performance.now() < endMs) {
      const question = readQuestion();
      await screen.until(hasEnded, ASKING_LIMIT_MS, signal);
      if (question && question === readQuestion()) return;
    }
  }
}
