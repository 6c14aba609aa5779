import type { SFTPWrapper } from 'ssh2';
import { SSH_PORT } from '../terminal/terminalConnectionSupport.ts';
import type { SshSession } from './SshSession.ts';
import { normalizeRemotePath } from './sftp/remotePaths.ts';
import type { DedicatedChannel } from './sftp/TransferChannels.ts';

/** The live sessions by tab id, and what file operations need of them. */
export class SshSessions {
  readonly #sessions = new Map<string, SshSession>();

  get(ptyId: string): SshSession | undefined {
    return this.#sessions.get(ptyId);
  }

  /** Adds a session in the place of an earlier one with its id, which ends. */
  add(session: SshSession): void {
    const { id } = session.config;
    this.#sessions.get(id)?.close();
    this.#sessions.set(id, session);
  }

  remove(session: SshSession): void {
    const { id } = session.config;
    if (this.#sessions.get(id) === session) this.#sessions.delete(id);
  }

  /** The channel that all file operations of the tab share. */
  async getSftp(ptyId: string): Promise<SFTPWrapper> {
    const session = this.#sessions.get(ptyId);
    if (!session) throw new Error(`SSH session ${ptyId} not found`);
    return session.sftp.get();
  }

  /** That channel, with a path as the server reads it. */
  async reach(ptyId: string, path: string): Promise<{ sftp: SFTPWrapper; path: string }> {
    return { sftp: await this.getSftp(ptyId), path: this.normalizePath(ptyId, path) };
  }

  /** A path as the SFTP server of the tab's machine reads it. */
  normalizePath(ptyId: string, path: string): string {
    // A server ends the channel over it, with all that is under way there.
    if (path.includes('\0')) throw new Error('A path cannot contain a null character.');
    return normalizeRemotePath(path, this.#sessions.get(ptyId)?.remoteOs);
  }

  /** A channel for one copy alone; it does not depend on the shared one, but for a device, which is asked for no other. */
  async createDedicatedSftp(ptyId: string): Promise<DedicatedChannel> {
    const session = this.#sessions.get(ptyId);
    if (!session) throw new Error(`No SSH session found for ${ptyId}`);
    if (!session.client) return { sftp: await session.sftp.get(), giveBack: () => {} };
    return session.transferChannels.lend(session.client);
  }

  /** The login that transfers learn for: all tabs of one user on one server share it. */
  getTransferEndpointKey(ptyId: string): string {
    const config = this.#sessions.get(ptyId)?.config;
    if (!config) return `pty:${ptyId}`;
    const port = Number.isFinite(config.port) ? config.port : SSH_PORT;
    return `${config.username || 'unknown-user'}@${config.host || 'unknown-host'}:${port}`;
  }
}
