import type { TabScreen } from '@tovrel/shared/terminals/TabScreen.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { TabCommands } from '../commands/TabCommands.ts';
import type { TerminalEvents } from '../TerminalEvents.ts';
import type { RingBufferView } from './ChunkedRingBuffer.ts';
import type { HeadlessScreen } from './HeadlessScreen.ts';
import { MarkerScanner } from './MarkerScanner.ts';
import { begunSequence, stripKorvashTextMarkers } from './outputText.ts';

/** How long visible text that may begin a marker is kept back when nothing follows it. */
const HELD_TEXT_QUIET_MS = 30;

const SCREEN_SWITCH = /\x1b\[\?(?:47|1047|1049)([hl])/;

/** Takes in a tab's output: screen, kept text, tracked command and clients each get what is theirs. */
export class TabOutput {
  readonly #record: Readonly<TerminalRecord>;
  readonly #screen: HeadlessScreen;
  readonly #commands: TabCommands;
  readonly #events: TerminalEvents;
  readonly #ring: RingBufferView;
  readonly #scanner: MarkerScanner;
  #cleaned = '';
  #quietTimer: NodeJS.Timeout | undefined;
  #releaseHeldText: (() => void) | undefined;

  constructor(
    record: Readonly<TerminalRecord>,
    screen: HeadlessScreen,
    ring: RingBufferView,
    commands: TabCommands,
    events: TerminalEvents,
  ) {
    this.#record = record;
    this.#screen = screen;
    this.#ring = ring;
    this.#commands = commands;
    this.#events = events;
    const scannedOffset = () => ring.offset + this.#cleaned.length;
    this.#scanner = new MarkerScanner({
      text: (text) => {
        this.#cleaned += text;
        commands.hear(text, scannedOffset());
      },
      shellReported: (report) => {
        // The emulator, which reads the same text a little later, understands reports in more spellings.
        screen.signs.ownShell = report.shell;
        commands.shellReported(report, scannedOffset());
      },
      taskFinished: (taskId, exitCode) =>
        commands.taskReported(taskId, { exitCode, offset: scannedOffset() }),
    });
  }

  /** The count of everything ever shown; it goes on over restarts and reconnects. */
  get offset(): number {
    return this.#ring.offset;
  }

  /** Takes a chunk as the tab's machine sent it, without ready markers; `onCleaned` gets it without any. */
  receive(chunk: string, onCleaned?: (text: string) => void): void {
    // A task may begin or end its own display while its chunk is scanned; the chunk belongs to one side whole.
    const isHidden = this.#commands.hidesOutput;
    if (!isHidden) this.#screen.write(chunk);
    this.#scanner.scan(chunk);
    onCleaned?.(this.#cleaned);
    this.#publish(isHidden);
    clearTimeout(this.#quietTimer);
    if (!this.#scanner.holdsVisibleText) return;
    this.#releaseHeldText = () => {
      this.#scanner.release();
      onCleaned?.(this.#cleaned);
      this.#publish(this.#commands.hidesOutput);
    };
    this.#quietTimer = setTimeout(() => this.flush(), HELD_TEXT_QUIET_MS).unref();
  }

  /** Lets go of visible text that was kept back because it might have begun a marker. */
  flush(): void {
    if (this.#scanner.holdsVisibleText) this.#releaseHeldText?.();
  }

  /** Shows text that did not come from the tab's machine. */
  display(text: string): void {
    this.#screen.write(text);
    this.#cleaned = text;
    this.#publish(false);
  }

  #publish(isHidden: boolean): void {
    const data = this.#cleaned;
    this.#cleaned = '';
    if (!data || isHidden) return;
    this.#ring.append(data);
    this.#events.send('terminal:data', { terminalId: this.#record.id, data, offset: this.#ring.offset });
  }

  /** The screen and scrollback, once they show all output so far; nothing when there was none. */
  drawScreen(): Promise<TabScreen | null> {
    this.flush();
    const { offset, content } = this.#ring;
    if (offset === 0) return Promise.resolve(null);
    const draw = (): TabScreen => {
      const { data, cols, rows } = this.#screen.draw();
      // The emulator gives no account of a sequence that it has read in part.
      return { data: data + begunSequence(content), cols, rows, offset };
    };
    // Drawn before the emulator takes any more; a failure is the asker's and not the emulator's.
    return new Promise((resolve) => this.#screen.afterWrites(() => resolve(Promise.try(draw))));
  }

  /** What is still kept from an absolute offset on. */
  delta(fromOffset: number): string {
    return this.#ring.contentFrom(Number.isFinite(fromOffset) ? Math.max(0, Math.trunc(fromOffset)) : 0);
  }

  /**
   * What has to go before a delta whose beginning is no longer kept: a program may have taken the whole screen and the
   * mouse long ago, and has them still. Empty when nothing is missing.
   */
  missedModes(fromOffset: number, delta: string): string {
    const start = this.offset - delta.length;
    if (start === 0 || start <= fromOffset) return '';
    const nextSwitch = SCREEN_SWITCH.exec(delta)?.[1];
    const wasAlternate = nextSwitch ? nextSwitch === 'l' : this.#screen.isAlternate;
    return `\x1b[?47${wasAlternate ? 'h' : 'l'}${this.#screen.modeSwitches}`;
  }

  /** The last rows of screen and scrollback. */
  recent(lines = this.#screen.rows): string {
    return stripKorvashTextMarkers(this.#screen.lastRows(Math.trunc(lines)).join('\n'));
  }

  /** What of the screen has come since the tab's shell has begun to run its last line. */
  recentOfProgram(): string {
    const { rows, isAlternate, signs } = this.#screen;
    const above = isAlternate ? undefined : signs.runningLineEnd;
    return stripKorvashTextMarkers(this.#screen.lastRows(rows, above).join('\n'));
  }

  dispose(): void {
    clearTimeout(this.#quietTimer);
    this.#screen.dispose();
  }
}
