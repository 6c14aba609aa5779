import type { SFTPWrapper } from 'ssh2';
import { closeQuietly } from './sftpRequests.ts';

/** A file written in parts stays open for this long after its last part. */
export const CHUNK_SESSION_IDLE_MS = 8000;

/** A remote file kept open across consecutive writes of its parts. */
export interface ChunkWriteSession {
  sftp: SFTPWrapper;
  handle: Buffer;
  /** Where the next part must start to continue this session. */
  expectedOffset: number;
  isWriting: boolean;
  cleanupTimer?: NodeJS.Timeout;
}

/** The files that all tabs currently write in parts, by tab and path. */
export class ChunkWriteSessions {
  readonly #sessions = new Map<string, ChunkWriteSession>();

  get(ptyId: string, path: string): ChunkWriteSession | undefined {
    return this.#sessions.get(getChunkSessionKey('write', ptyId, path));
  }

  start(
    ptyId: string,
    path: string,
    { sftp, handle, offset }: { sftp: SFTPWrapper; handle: Buffer; offset: number },
  ): ChunkWriteSession {
    const session = { sftp, handle, expectedOffset: offset, isWriting: false };
    this.#sessions.set(getChunkSessionKey('write', ptyId, path), session);
    return session;
  }

  /** Puts the end of an idle session off. */
  refresh(ptyId: string, path: string, session: ChunkWriteSession): void {
    clearTimeout(session.cleanupTimer);
    session.cleanupTimer = setTimeout(() => {
      // On a slow line one part can take longer than the limit.
      if (session.isWriting) this.refresh(ptyId, path, session);
      else this.close(ptyId, path);
    }, CHUNK_SESSION_IDLE_MS).unref();
  }

  async close(ptyId: string, path: string): Promise<void> {
    await this.#dispose(getChunkSessionKey('write', ptyId, path));
  }

  /** Closes what a tab left open, without waiting. */
  closeAll(ptyId: string): void {
    const prefix = getChunkSessionKey('write', ptyId, '');
    for (const key of this.#sessions.keys()) {
      if (key.startsWith(prefix)) this.#dispose(key);
    }
  }

  async #dispose(key: string): Promise<void> {
    const session = this.#sessions.get(key);
    if (!session) return;
    this.#sessions.delete(key);
    clearTimeout(session.cleanupTimer);
    await closeQuietly(session.sftp, session.handle);
  }
}

function getChunkSessionKey(kind: 'write', ptyId: string, path: string): string {
  return `${kind}:${ptyId}:${path}`;
}
