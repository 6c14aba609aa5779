import type { SFTPWrapper } from 'ssh2';
import { isDraftName } from '../../../util/disk/draftName.ts';
import type { SshSession } from '../SshSession.ts';
import type { SshSessions } from '../SshSessions.ts';
import { removePath } from './removePath.ts';

/**
 * Where drafts are on remote machines. Those that a session has left there, as when its connection was lost, are removed
 * by the next one with the same login. Nobody else can have made a file of such a name.
 */
export class RemoteDrafts {
  readonly #sessions: SshSessions;
  readonly #owners = new Map<string, Map<string, SshSession>>();

  constructor(sessions: SshSessions) {
    this.#sessions = sessions;
  }

  /** Takes note of a path about to be created, in case it is one of a draft: an answer may never come. */
  add(ptyId: string, path: string): void {
    const session = this.#sessions.get(ptyId);
    if (!session || !isDraftName(path)) return;
    this.#owners
      .getOrInsertComputed(this.#sessions.getTransferEndpointKey(ptyId), () => new Map())
      .set(path, session);
  }

  /** Forgets a draft that has gone, or has got its final name. */
  remove(ptyId: string, path: string): void {
    this.#owners.get(this.#sessions.getTransferEndpointKey(ptyId))?.delete(path);
  }

  async removeStranded(ptyId: string, sftp: SFTPWrapper): Promise<void> {
    const owners = this.#owners.get(this.#sessions.getTransferEndpointKey(ptyId));
    for (const [path, session] of owners ?? []) {
      if (!session.hasEnded) continue;
      await removePath(sftp, path, true).catch(() => {});
      // Else this connection may have been lost as well.
      if (this.#sessions.get(ptyId)) owners!.delete(path);
    }
  }
}
