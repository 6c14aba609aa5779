import type { BufferDelta } from '@tovrel/shared/terminals/BufferDelta.ts';
import type { TabScreen } from '@tovrel/shared/terminals/TabScreen.ts';

export interface OutputSource {
  readScreen(): Promise<TabScreen | null>;
  readDelta(fromOffset: number): Promise<BufferDelta>;
}

export interface OutputSink {
  /** Shows what the tab has shown so far in an empty emulator. */
  begin(screen: TabScreen): void;
  /** Replayed output is older than the runtime: the questions in it have had their answers. */
  write(text: string, isReplay: boolean): void;
  reset(): void;
}

/** Ends an escape sequence whose rest is lost, which would otherwise swallow what follows. */
export const CANCEL_SEQUENCE = '\x18';

/** Stands where output is missing, so that nobody reads the scrollback as if it were whole. */
export const GAP_MARK = `${CANCEL_SEQUENCE}\r\n\x1b[0;2m[output skipped: it came faster than it could be shown]\x1b[0m\r\n`;

const startOf = ({ data, offset }: BufferDelta) => Math.max(0, offset - data.length);

/** Keeps an emulator in step with a tab's output: every character once and in order, as far as the host still has it. */
export class TerminalOutputSync {
  readonly #source: OutputSource;
  readonly #sink: OutputSink;
  #lastBufferOffset = 0;
  #hasHeardPush = false;
  /** While a read runs: the pushes that wait for it. */
  #pendingLiveEvents: BufferDelta[] | undefined;

  constructor(source: OutputSource, sink: OutputSink) {
    this.#source = source;
    this.#sink = sink;
  }

  /** Catches up with what the host holds. */
  syncBufferedOutput(): void {
    if (!this.#pendingLiveEvents) void this.#catchUp([], true);
  }

  push(chunk: BufferDelta): void {
    if (!chunk.data) return;
    // The id of a closed tab is given out again, and the new tab counts from nothing.
    if (startOf(chunk) === 0 && this.#hasHeardPush) this.#startOver();
    this.#hasHeardPush = true;
    const written = this.#lastBufferOffset;
    if (this.#pendingLiveEvents) this.#pendingLiveEvents.push(chunk);
    else if (startOf(chunk) > written || chunk.offset < written) void this.#catchUp([chunk], false);
    else this.#writeDataWithOffset(chunk, false);
  }

  #startOver(): void {
    this.#lastBufferOffset = 0;
    this.#pendingLiveEvents = undefined;
    this.#sink.reset();
  }

  async #catchUp(pushes: BufferDelta[], isReplay: boolean): Promise<void> {
    this.#pendingLiveEvents = pushes;
    const written = this.#lastBufferOffset;
    if (written === 0) return this.#begin(pushes);
    // Without an answer the pushes are all that there is to show.
    const kept = await this.#source
      .readDelta(written)
      .catch((): BufferDelta => ({ data: '', offset: written }));
    if (this.#pendingLiveEvents !== pushes) return;
    if (kept.offset < written) {
      this.#startOver();
      return this.#catchUp(pushes, isReplay);
    }
    this.#pendingLiveEvents = undefined;
    // What has also come as a push is live, though the read brought it first.
    const liveStart = Math.min(kept.offset, pushes[0] ? startOf(pushes[0]) : kept.offset);
    const older = kept.data.slice(0, Math.max(0, liveStart - startOf(kept)));
    this.#writeDataWithOffset({ ...kept, data: older, offset: liveStart }, isReplay);
    // In a flood the pushes reach further back than what the host keeps, or end before it: what lies between is still
    // on its way, and would come too late behind the read.
    const isAhead = pushes.length > 0 && startOf(kept) > pushes.at(-1)!.offset;
    const chunks = isAhead ? pushes : [kept, ...pushes].sort((a, b) => startOf(a) - startOf(b));
    for (const chunk of chunks) this.#writeDataWithOffset(chunk, false);
  }

  async #begin(pushes: BufferDelta[]): Promise<void> {
    const screen = await this.#source.readScreen().catch(() => null);
    if (this.#pendingLiveEvents !== pushes) return;
    this.#pendingLiveEvents = undefined;
    if (screen) {
      this.#lastBufferOffset = screen.offset;
      this.#sink.begin(screen);
    }
    for (const chunk of pushes) this.#writeDataWithOffset(chunk, false);
  }

  #writeDataWithOffset(chunk: BufferDelta, isReplay: boolean): void {
    const written = this.#lastBufferOffset;
    if (!chunk.data || chunk.offset <= written) return;
    const overlap = written - startOf(chunk);
    this.#lastBufferOffset = chunk.offset;
    const text = overlap < 0 ? GAP_MARK + (chunk.modes ?? '') + chunk.data : chunk.data.slice(overlap);
    this.#sink.write(text, isReplay);
  }
}
