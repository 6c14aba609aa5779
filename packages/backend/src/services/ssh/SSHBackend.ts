import type { SshEndpointConfig, TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { FileSystemEntry, RemoteOs, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import {
  findConnectionActivity,
  LIST_PROCESSES,
  PROCESSES_UNLISTED,
  type ShellActivity,
} from '../terminal/shellActivity.ts';
import type {
  CommandTrackingToken,
  CommandTrackingUpdate,
  ExecOnSessionOptions,
  ExecOnSessionResult,
  FileChunkRead,
  FileChunkWrite,
  FileChunkWriteOptions,
  FileCopyOptions,
  FileStat,
  SessionEnd,
  SpawnOptions,
  TerminalBackend,
  TerminalFileSystemBackend,
} from '../terminal/TerminalBackend.ts';
import { SSH_PORT } from '../terminal/terminalConnectionSupport.ts';
import { KnownHosts, knownHostAddress } from './connection/KnownHosts.ts';
import { PasswordTurns } from './connection/PasswordTurns.ts';
import { loadSshClient } from './connection/sshClient.ts';
import { OutputMark } from './OutputMark.ts';
import { SshSession } from './SshSession.ts';
import { SshSessions } from './SshSessions.ts';
import { ChunkWriteSessions } from './sftp/ChunkWriteSessions.ts';
import { FileTransfers } from './sftp/FileTransfers.ts';
import { RemoteDrafts } from './sftp/RemoteDrafts.ts';
import { SftpFiles } from './sftp/SftpFiles.ts';
import { DEFAULT_EXEC_TIMEOUT_MS, execCollect, execStream } from './sshExec.ts';
import { SSH_TIMING, type SshTiming } from './sshTiming.ts';
import { startSession } from './startSession.ts';

const log = logger('SSH');

/** How long the question before a tab's end may wait for its machine. */
const JOBS_LIMIT_MS = 1500;

export interface SSHBackendOptions {
  /** The keys of the servers seen so far; without a store of its own the backend forgets them with the process. */
  knownHosts?: KnownHosts;
  timing?: Partial<SshTiming>;
}

/** Runs the shells of SSH tabs and reaches the files of their machines. */
export class SSHBackend implements TerminalBackend, Required<TerminalFileSystemBackend> {
  readonly #knownHosts: KnownHosts;
  readonly #timing: SshTiming;
  readonly #cutOffs = new Map<string, number>();
  readonly #passwordTurns = new PasswordTurns();
  readonly #sessions = new SshSessions();
  readonly #writes = new ChunkWriteSessions();
  readonly #drafts = new RemoteDrafts(this.#sessions);
  readonly #files = new SftpFiles(this.#sessions, this.#writes, this.#drafts);
  readonly #transfers = new FileTransfers(this.#sessions, this.#writes, this.#drafts);

  constructor({ knownHosts = new KnownHosts(), timing }: SSHBackendOptions = {}) {
    this.#knownHosts = knownHosts;
    this.#timing = { ...SSH_TIMING, ...timing };
  }

  async spawn(config: TerminalConfig, { returnsByItself = false }: SpawnOptions = {}): Promise<string> {
    if (config.type !== 'ssh') throw new Error('SSHBackend only supports ssh connections');
    const ssh2 = await loadSshClient();
    const session: SshSession = new SshSession(normalizeAddress(config), () => {
      this.#writes.closeAll(config.id);
      this.#sessions.remove(session);
    });
    session.returnsByItself = returnsByItself;
    this.#sessions.add(session);
    session.sftp.opened.add((sftp) => void this.#drafts.removeStranded(config.id, sftp));
    const context = {
      ssh2,
      knownHosts: this.#knownHosts,
      timing: this.#timing,
      cutOffs: this.#cutOffs,
      passwordTurns: this.#passwordTurns,
    };
    startSession(session, context).catch((error) => {
      log.error(`${config.id} could not be started:`, error);
      session.end(-1);
    });
    return config.id;
  }

  mayLogIn(config: TerminalConfig): boolean {
    let hop: SshEndpointConfig | undefined = config.type === 'ssh' ? normalizeAddress(config) : undefined;
    for (; hop; hop = hop.jumpHost) {
      const { username, password = '' } = hop;
      if (this.#passwordTurns.mayAsk([username, password, knownHostAddress(hop)]) === false) return false;
    }
    return true;
  }

  write(ptyId: string, data: string): void {
    const session = this.#sessions.get(ptyId);
    if (session?.isAsking) session.isAnswering = true;
    session?.write(data);
  }

  resize(ptyId: string, cols: number, rows: number): void {
    this.#sessions.get(ptyId)?.resize(cols, rows);
  }

  kill(ptyId: string): void {
    this.#sessions.get(ptyId)?.close();
  }

  onData(ptyId: string, callback: (data: string) => void): void {
    this.#sessions.get(ptyId)?.dataCallbacks.add(callback);
  }

  onExit(ptyId: string, callback: (code: number, commandCode?: number, end?: SessionEnd) => void): void {
    this.#sessions.get(ptyId)?.exitCallbacks.add(callback);
  }

  setOutputPaused(ptyId: string, paused: boolean): void {
    this.#sessions.get(ptyId)?.setOutputPaused(paused);
  }

  getCwd(ptyId: string): string | undefined {
    return this.#sessions.get(ptyId)?.cwd;
  }

  async getHomeDir(ptyId: string): Promise<string | undefined> {
    return this.#sessions.get(ptyId)?.getHomeDir();
  }

  getRemoteOs(ptyId: string): RemoteOs | undefined {
    return this.#sessions.get(ptyId)?.remoteOs;
  }

  async getSystemInfo(ptyId: string): Promise<TerminalSystemInfo | undefined> {
    return this.#sessions.get(ptyId)?.systemInfo.get();
  }

  getInitializationState(ptyId: string): 'initializing' | 'ready' | 'failed' | undefined {
    return this.#sessions.get(ptyId)?.initializationState;
  }

  isAsking(ptyId: string): boolean | undefined {
    return this.#sessions.get(ptyId)?.isAsking;
  }

  isPosixShell(ptyId: string): boolean | undefined {
    return this.#sessions.get(ptyId)?.isPosixShell;
  }

  hasTerminal(ptyId: string): boolean | undefined {
    return this.#sessions.get(ptyId)?.hasTerminal;
  }

  hasShellIntegration(ptyId: string): boolean | undefined {
    return this.#sessions.get(ptyId)?.hasShellIntegration;
  }

  getCommandRefusal(ptyId: string): string | undefined {
    return this.#sessions.get(ptyId)?.commandRefusal;
  }

  async getActivity(ptyId: string, limitMs = JOBS_LIMIT_MS): Promise<ShellActivity | undefined> {
    if (this.#sessions.get(ptyId)?.remoteOs === 'windows') return undefined;
    // fish and tcsh cannot read the script.
    const stdin = `echo $PPID $$; ${LIST_PROCESSES}`;
    const listing = await this.execOnSession(ptyId, 'exec sh', limitMs, { stdin });
    if (!listing) throw new Error(PROCESSES_UNLISTED);
    return findConnectionActivity(listing.stdout);
  }

  async execOnSession(
    ptyId: string,
    command: string,
    timeoutMs = DEFAULT_EXEC_TIMEOUT_MS,
    { stdin, streamStdout }: ExecOnSessionOptions = {},
  ): Promise<ExecOnSessionResult | null> {
    const session = this.#sessions.get(ptyId);
    if (!session?.client) return null;
    const mark = session.remoteOs === 'unix' ? new OutputMark() : undefined;
    const marked = mark?.before(command) ?? command;
    try {
      if (streamStdout) {
        const output = await execStream(session.client, marked, timeoutMs);
        return { stdout: '', stderr: '', stdoutStream: mark?.streamBehind(output) ?? output };
      }
      const { stdout, stderr } = await execCollect(session.client, marked, timeoutMs, stdin);
      // A lost connection ends the output early.
      return session.hasEnded ? null : { stdout: mark?.behind(stdout) ?? stdout, stderr };
    } catch {
      return null;
    }
  }

  async prepareCommandTracking(ptyId: string): Promise<CommandTrackingToken | undefined> {
    return this.#sessions.get(ptyId)?.tracking?.prepare();
  }

  async pollCommandTracking(
    ptyId: string,
    token: CommandTrackingToken,
  ): Promise<CommandTrackingUpdate | undefined> {
    return this.#sessions.get(ptyId)?.tracking?.poll(token);
  }

  async refreshSessionState(ptyId: string): Promise<void> {
    await this.#sessions.get(ptyId)?.tracking?.refresh();
  }

  statFile(ptyId: string, path: string): Promise<FileStat> {
    return this.#files.statFile(ptyId, path);
  }

  listDirectory(ptyId: string, path: string): Promise<FileSystemEntry[]> {
    return this.#files.listDirectory(ptyId, path);
  }

  readFile(ptyId: string, path: string): Promise<Uint8Array> {
    return this.#files.readFile(ptyId, path);
  }

  readFileChunk(
    ptyId: string,
    path: string,
    offset: number,
    chunkSize: number,
    options?: { totalSizeHint?: number },
  ): Promise<FileChunkRead> {
    return this.#files.readFileChunk(ptyId, path, offset, chunkSize, options);
  }

  writeFile(ptyId: string, path: string, text: string): Promise<void> {
    return this.#files.writeFileBytes(ptyId, path, Buffer.from(text));
  }

  writeFileBytes(ptyId: string, path: string, bytes: Uint8Array): Promise<void> {
    return this.#files.writeFileBytes(ptyId, path, bytes);
  }

  writeFileChunk(
    ptyId: string,
    path: string,
    offset: number,
    content: Uint8Array | string,
    options?: FileChunkWriteOptions,
  ): Promise<FileChunkWrite> {
    return this.#files.writeFileChunk(ptyId, path, offset, content, options);
  }

  createDirectory(ptyId: string, path: string, mode?: number): Promise<void> {
    return this.#files.createDirectory(ptyId, path, mode);
  }

  createFile(ptyId: string, path: string, mode?: number): Promise<void> {
    return this.#files.createFile(ptyId, path, mode);
  }

  deletePath(ptyId: string, path: string, options?: { recursive?: boolean }): Promise<void> {
    return this.#files.deletePath(ptyId, path, options);
  }

  renamePath(ptyId: string, sourcePath: string, targetPath: string): Promise<void> {
    return this.#files.renamePath(ptyId, sourcePath, targetPath);
  }

  syncFiles(ptyId: string, paths: readonly string[]): Promise<void> {
    return this.#transfers.syncFiles(ptyId, paths);
  }

  realPath(ptyId: string, path: string): Promise<string> {
    return this.#files.realPath(ptyId, path);
  }

  downloadFileToLocalPath(
    ptyId: string,
    sourcePath: string,
    localTargetPath: string,
    options?: FileCopyOptions,
  ): Promise<{ totalBytes: number }> {
    return this.#transfers.downloadFileToLocalPath(ptyId, sourcePath, localTargetPath, options);
  }

  receiveFile(ptyId: string, path: string, pieces: AsyncIterable<Uint8Array>, mode: number): Promise<void> {
    return this.#transfers.receiveFile(ptyId, path, pieces, mode);
  }

  uploadFileFromLocalPath(
    ptyId: string,
    localSourcePath: string,
    targetPath: string,
    options?: FileCopyOptions,
  ): Promise<{ totalBytes: number }> {
    return this.#transfers.uploadFileFromLocalPath(ptyId, localSourcePath, targetPath, options);
  }
}

/**
 * The address as it is looked up and checked against the known keys: clients may leave the port out, and people write
 * an IPv6 address in brackets, as in a link.
 */
function normalizeAddress<Endpoint extends SshEndpointConfig>(endpoint: Endpoint): Endpoint {
  const { host, port, jumpHost } = endpoint;
  return {
    ...endpoint,
    host: host.trim().replace(/^\[(.+)\]$/, '$1'),
    port: port ?? SSH_PORT,
    ...(jumpHost && { jumpHost: normalizeAddress(jumpHost) }),
  };
}
