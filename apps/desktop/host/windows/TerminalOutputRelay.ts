import type { TerminalService } from '@tovrel/backend/services/terminal/TerminalService.ts';
import type { Pushes } from '@tovrel/shared/gateway/pushes.ts';
import type { DesktopShell, ShellPage } from '../shell/DesktopShell.ts';

/** The first chunk of a tab leaves at once, as a key's echo must; those that follow within this time leave as one. */
const JOIN_MS = 4;
/** A page with this much unread gets no more output until it has read half of it. */
const MAX_BACKLOG_CHARS = 1_500_000;

type Chunk = Pushes['terminal:data'];
export type RelayShell = Pick<DesktopShell, 'windows' | 'broadcast'>;
export type KeptOutput = Pick<TerminalService, 'getBufferDelta' | 'getCurrentOffset' | 'getTerminalById'>;

/**
 * Carries the tabs' output to the pages. No page slows a shell or another page, and nothing piles up for one that
 * does not read: it is passed over, and later given what the tab still keeps of what it missed.
 */
export class TerminalOutputRelay {
  readonly #shell: RelayShell;
  readonly #terminals: KeptOutput;
  /** By tab, for those whose last chunk left a moment ago: what has come since. */
  readonly #joining = new Map<string, Chunk | null>();
  /** For each page that is passed over: where its output of each tab ends. */
  readonly #behind = new WeakMap<ShellPage, Map<string, number>>();

  constructor(shell: RelayShell, terminals: KeptOutput) {
    this.#shell = shell;
    this.#terminals = terminals;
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
      const ends =
        this.#behind.get(page) ?? (page.backlog > MAX_BACKLOG_CHARS ? this.#passOver(page) : undefined);
      if (ends) ends.getOrInsert(chunk.terminalId, chunk.offset - chunk.data.length);
      else readers.push(page);
    }
    this.#shell.broadcast('terminal:data', chunk, readers);
  }

  #passOver(page: ShellPage): Map<string, number> {
    const ends = new Map<string, number>();
    this.#behind.set(page, ends);
    const stopWaiting = page.drained.add(() => {
      if (page.backlog > MAX_BACKLOG_CHARS / 2) return;
      stopWaiting();
      // What is being joined is kept by its tab already, and would reach this page twice.
      for (const terminalId of ends.keys()) {
        this.#sendJoined(terminalId);
        this.#catchUp(page, terminalId);
      }
      this.#behind.delete(page);
    });
    return ends;
  }

  #catchUp(page: ShellPage, terminalId: string): void {
    const ends = this.#behind.get(page);
    const end = ends?.get(terminalId);
    ends?.delete(terminalId);
    if (end === undefined || !this.#terminals.getTerminalById(terminalId)) return;
    const data = this.#terminals.getBufferDelta(terminalId, end);
    page.send('terminal:data', { terminalId, data, offset: this.#terminals.getCurrentOffset(terminalId) });
  }
}
