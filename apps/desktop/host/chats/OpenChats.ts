import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeWholeFile } from '@tovrel/backend/util/disk/writeWholeFile.ts';
import type { ChatPushes, OpenChat } from '@tovrel/shared/desktop/chats.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import type { DesktopShell, ShellPage } from '../shell/DesktopShell.ts';
import { OWNER_ONLY, quarantine } from '../storage/JsonStoreFile.ts';

const log = logger('Main');

const FILE_NAME = 'open-chats.json';
/** While somebody types, the file is written this often: so much a crash can cost. */
const SAVE_INTERVAL_MS = 300;

const NOTHING: OpenChat = {
  draft: { text: '', images: [] },
  queue: { isOn: false, isRunning: false, prompts: [] },
};

/**
 * The chats that are open in some window, each with all that belongs to it. Windows come and go, show a chat and give
 * it away; what was written into it stays here, and outlives them and the host.
 */
export class OpenChats {
  readonly #shell: Pick<DesktopShell, 'windows' | 'broadcast'>;
  readonly #path: string;
  readonly #chats: Map<string, OpenChat>;
  readonly #shownIds = new WeakMap<ShellPage, ReadonlySet<string>>();
  readonly #writes = new TurnQueue();
  #saveTimer: NodeJS.Timeout | undefined;

  constructor(shell: Pick<DesktopShell, 'windows' | 'broadcast'>, userDataDir: string) {
    this.#shell = shell;
    this.#path = join(userDataDir, FILE_NAME);
    this.#chats = new Map(Object.entries(readChats(this.#path)));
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
    this.#saveSoon();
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
    this.#saveSoon();
  }

  /** Resolves when everything is on the disk. */
  save(): Promise<void> {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    return this.#writes.run(() => writeWholeFile(this.#path, JSON.stringify(this.list()), OWNER_ONLY));
  }

  #saveSoon(): void {
    this.#saveTimer ??= setTimeout(
      () => log.inBackground('Storing the open chats', this.save()),
      SAVE_INTERVAL_MS,
    );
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
function readChats(path: string): Record<string, OpenChat> {
  try {
    const stored = Object.entries(asRecord(JSON.parse(readFileSync(path, 'utf8'))));
    return Object.fromEntries(
      stored.map(([id, chat]) => {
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
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      log.attempt('Setting the stored chats aside', undefined, () =>
        log.error(`${path} cannot be read and is kept as ${quarantine(path)}:`, error),
      );
    }
    return {};
  }
}
