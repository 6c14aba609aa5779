import { ChunkedRingBuffer } from '@tovrel/backend/services/terminal/output/ChunkedRingBuffer.ts';
import type { Pushes } from '@tovrel/shared/gateway/pushes.ts';
import { waitingOutputLimit } from '@tovrel/shared/terminals/scrollback.ts';
import type { DesktopShell, ShellPage } from '../shell/DesktopShell.ts';

/** The first chunk of a tab leaves at once, as a key's echo must; those that follow within this time leave as one. */
const JOIN_MS = 4;
/** A page with this much unread gets no more output, nor lists of tabs, until it has read half of it. */
export const MAX_BACKLOG_CHARS = 1_500_000;
type Chunk = Pushes['terminal:data'];
export type RelayShell = Pick<DesktopShell, 'windows' | 'broadcast'>;

/** The latest of a tab's output that a page has not been sent. The tab's own buffer is shorter than a scrollback. */
interface MissedOutput {
  text: ChunkedRingBuffer;
  offset: number;
}

/**
 * Carries the tabs' output to the pages. No page slows a shell or another page, and nothing piles up for one that
 * does not read: it is passed over, and later given the end of what it missed.
 */
export class TerminalOutputRelay {
  readonly #shell: RelayShell;
  readonly #scrollback: () => number;
  /** By tab, for those whose last chunk left a moment ago: what has come since. */
  readonly #joining = new Map<string, Chunk | null>();
  /** For each page that is passed over: what it misses, by tab. */
  readonly #behind = new WeakMap<ShellPage, Map<string, MissedOutput>>();

  /** `scrollback` answers the lines that the windows keep above their screens. */
  constructor(shell: RelayShell, scrollback: () => number) {
    this.#shell = shell;
    this.#scrollback = scrollback;
  }

  take(chunk: Chunk): void {
    const waiting = this.#joining.get(chunk.terminalId);
    if (waiting === undefined) this.#sendAndRest(chunk);
    else this.#joining.set(chunk.terminalId, waiting ? { ...chunk, data: waiting.data + chunk.data } : chunk);
  }

  /** Sends all that is held of the tab, for a push that must follow its output. */
  flush(terminalId: string): void {
    this.#sendJoined(terminalId);
    for (const { page } of this.#shell.windows()) this.#catchUp(page, terminalId);
  }

  #sendAndRest(chunk: Chunk): void {
    const { terminalId } = chunk;
    this.#send(chunk);
    this.#joining.set(terminalId, null);
    setTimeout(() => {
      const waiting = this.#joining.get(terminalId);
      if (waiting) this.#sendAndRest(waiting);
      else this.#joining.delete(terminalId);
    }, JOIN_MS);
  }

  #sendJoined(terminalId: string): void {
    const waiting = this.#joining.get(terminalId);
    if (!waiting) return;
    this.#joining.set(terminalId, null);
    this.#send(waiting);
  }

  #send(chunk: Chunk): void {
    const readers: ShellPage[] = [];
    for (const { page } of this.#shell.windows()) {
      const missed =
        this.#behind.get(page) ?? (page.backlog > MAX_BACKLOG_CHARS ? this.#passOver(page) : undefined);
      if (missed) this.#keep(missed, chunk);
      else readers.push(page);
    }
    this.#shell.broadcast('terminal:data', chunk, readers);
  }

  #passOver(page: ShellPage): Map<string, MissedOutput> {
    const missed = new Map<string, MissedOutput>();
    this.#behind.set(page, missed);
    const stopWaiting = page.drained.add(() => {
      for (const terminalId of missed.keys()) {
        if (page.backlog > MAX_BACKLOG_CHARS / 2) return;
        this.#catchUp(page, terminalId);
      }
      stopWaiting();
      this.#behind.delete(page);
    });
    return missed;
  }

  #catchUp(page: ShellPage, terminalId: string): void {
    const missed = this.#behind.get(page)?.get(terminalId);
    if (!missed) return;
    this.#behind.get(page)?.delete(terminalId);
    page.send('terminal:data', { terminalId, data: missed.text.content(), offset: missed.offset });
  }

  #keep(missed: Map<string, MissedOutput>, { terminalId, data, offset }: Chunk): void {
    const known = missed.get(terminalId);
    // The id of a closed tab is given out again, and the new tab counts from nothing.
    const isContinued = known?.offset === offset - data.length;
    const text = isContinued
      ? known.text
      : new ChunkedRingBuffer({ maxSize: waitingOutputLimit(this.#scrollback()) });
    text.append(data);
    missed.set(terminalId, { text, offset });
  }
}
