import { type ChatPushes, EMPTY_QUEUE, type OpenChat } from '@tovrel/shared/desktop/chats.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import type { DesktopShell, ShellPage } from '../shell/DesktopShell.ts';
import { TypedTextFile } from '../storage/TypedTextFile.ts';

const NOTHING: OpenChat = {
  draft: { text: '', images: [] },
  queue: EMPTY_QUEUE,
};

/**
 * The chats that are open in some window, each with all that belongs to it. Windows come and go, show a chat and give
 * it away; what was written into it stays here, and outlives them and the host.
 */
export class OpenChats {
  readonly #shell: Pick<DesktopShell, 'windows' | 'broadcast'>;
  readonly #file: TypedTextFile;
  readonly #chats: Map<string, OpenChat>;
  readonly #shownIds = new WeakMap<ShellPage, ReadonlySet<string>>();

  constructor(shell: Pick<DesktopShell, 'windows' | 'broadcast'>, userDataDir: string) {
    this.#shell = shell;
    this.#file = new TypedTextFile(userDataDir, 'open-chats', this.list.bind(this));
    this.#chats = new Map(Object.entries(restoreChats(this.#file.read())));
  }

  list(): Record<string, OpenChat> {
    return Object.fromEntries(this.#chats);
  }

  get(sessionId: string): OpenChat {
    return this.#chats.get(sessionId) ?? NOTHING;
  }

  /** The page in which the user makes the change needs no word of it, and may be ahead of it by now. */
  change(sessionId: string, change: Partial<OpenChat>, author?: ShellPage): void {
    this.#chats.set(sessionId, { ...this.get(sessionId), ...change });
    this.#tell('chats:changed', { sessionId, ...change }, author);
    this.#file.saveSoon();
  }

  show(page: ShellPage, sessionIds: readonly string[]): void {
    this.#shownIds.set(page, new Set(sessionIds));
    for (const id of sessionIds) if (!this.#chats.has(id)) this.change(id, {}, page);
  }

  /** Closes the chat in one window, and for good when no other shows it. */
  closeIn(page: ShellPage, sessionId: string): void {
    const isShown = this.#pages().some(
      (other) => other !== page && this.#shownIds.get(other)?.has(sessionId),
    );
    if (!isShown) this.close(sessionId);
  }

  close(sessionId: string): void {
    if (!this.#chats.delete(sessionId)) return;
    this.#tell('chats:closed', { sessionId });
    this.#file.saveSoon();
  }

  save(): Promise<void> {
    return this.#file.save();
  }

  #tell<Channel extends keyof ChatPushes>(
    channel: Channel,
    payload: ChatPushes[Channel],
    author?: ShellPage,
  ): void {
    const readers = this.#pages().filter((page) => page !== author);
    this.#shell.broadcast<keyof ChatPushes>(channel, payload, readers);
  }

  #pages(): ShellPage[] {
    return this.#shell.windows().map(({ page }) => page);
  }
}

/** No queue runs by itself after a start. */
function restoreChats(stored: unknown): Record<string, OpenChat> {
  return Object.fromEntries(
    Object.entries(asRecord(stored)).map(([id, chat]) => {
      const { draft, queue } = asRecord(chat);
      return [
        id,
        {
          draft: { ...NOTHING.draft, ...asRecord(draft) },
          queue: { ...NOTHING.queue, ...asRecord(queue), isRunning: false },
        },
      ];
    }),
  );
}
