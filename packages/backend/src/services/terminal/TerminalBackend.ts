import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { FileSystemEntry, RemoteOs, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import type { ShellActivity } from './shellActivity.ts';

/**
 * How a remote session has ended, where it was not just lost:
 * - "refused": a machine on the way does not accept the login, and may lock the account of whoever goes on trying
 * - "unreached": nobody has answered, so no login was tried
 * - "spared": others refuse the same password, so it was not offered
 * - "over": the other side has closed it in order, and would do so again
 */
export type SessionEnd = 'refused' | 'unreached' | 'spared' | 'over';

export interface SpawnOptions {
  /** Nobody asks for the session now: it comes back with the system, or after its connection was lost. */
  returnsByItself?: boolean;
}

/**
 * What the terminal service needs of a connection type. A session is addressed by the id that `spawn` returned;
 * operations on an unknown id do nothing. When a session ends, its backend forgets that session and only that
 * one: an exit callback may already have started another under the same id.
 */
export interface TerminalBackend {
  /**
   * Starts a session and answers as soon as it exists; a remote backend connects in the background and reports
   * progress and failure later, as output and exit.
   */
  spawn(config: TerminalConfig, options?: SpawnOptions): Promise<string>;
  /** Whether a session that nobody asks for may be started now. A password that is refused rests for a while. */
  mayLogIn?(config: TerminalConfig): boolean;
  /** Sends input; a session that cannot take input yet drops it. */
  write(ptyId: string, data: string): void;
  resize(ptyId: string, cols: number, rows: number): void;
  kill(ptyId: string): void;
  /**
   * Registers the output callback. The service does this in the same turn in which `spawn` answers, before any
   * output can arrive.
   */
  onData(ptyId: string, callback: (data: string) => void): void;
  /** Registers the exit callback; one session may report its end more than once. Where the tab's code
   * is not that of the shell, as after a signal, `commandCode` is what a running command ends with. */
  onExit(ptyId: string, callback: (code: number, commandCode?: number, end?: SessionEnd) => void): void;
  /**
   * Stops and resumes the reading of a session's output, so that a flood waits at its source instead of in
   * memory. A backend without it delivers everything as it comes.
   */
  setOutputPaused?(ptyId: string, paused: boolean): void;

  getCwd(ptyId: string): string | undefined;
  /** The words of the command that has the session's keys, or its program's name, where that can be known. */
  getForegroundCommand?(ptyId: string): string[] | undefined;
  /** Whether another program than the session's own shell has its keys; undefined when that is not known. */
  hasForegroundJob?(ptyId: string): boolean | undefined;
  getHomeDir(ptyId: string): Promise<string | undefined>;
  getRemoteOs(ptyId: string): RemoteOs | undefined;
  getSystemInfo(ptyId: string): Promise<TerminalSystemInfo | undefined>;

  /** Where a session that connects in the background stands. */
  getInitializationState?(ptyId: string): 'initializing' | 'ready' | 'failed' | undefined;
  /** Whether a session that is not ready yet waits for an answer of its user. */
  isAsking?(ptyId: string): boolean | undefined;
  /** Whether the session's shell prints completion markers; absent or undefined means that it is not known. */
  hasShellIntegration?(ptyId: string): boolean | undefined;
  /** Why nobody can run a command in the session's shell, where that is so. */
  getCommandRefusal?(ptyId: string): string | undefined;
  /** False where the machine has given the session no terminal. */
  hasTerminal?(ptyId: string): boolean | undefined;
  /** Whether a shell without completion markers is known to speak the language of `sh`. */
  isPosixShell?(ptyId: string): boolean | undefined;
  /**
   * What the session's shell does, by its processes; undefined when they are not known. Fails when nobody answers in time,
   * which without a limit is as long as a user who closes the tab can wait.
   */
  getActivity?(ptyId: string, limitMs?: number): Promise<ShellActivity | undefined>;
  /** Runs a command beside the interactive session; null when the session is unknown or anything fails. */
  execOnSession?(
    ptyId: string,
    command: string,
    timeoutMs?: number,
    options?: ExecOnSessionOptions,
  ): Promise<ExecOnSessionResult | null>;
  /** Present when tracked commands run through the backend instead of being typed into the session. */
  executeCommand?(
    ptyId: string,
    command: string,
    options?: { timeoutMs?: number; signal?: AbortSignal },
  ): Promise<{ exitCode: number; stdout: string; stderr: string }>;
  /** The hidden completion channel of a command about to be typed; nothing when the tab has none. */
  prepareCommandTracking?(ptyId: string): Promise<CommandTrackingToken | undefined>;
  /** Answers nothing until the command has completed, and fails when the channel cannot be read. */
  pollCommandTracking?(
    ptyId: string,
    token: CommandTrackingToken,
  ): Promise<CommandTrackingUpdate | undefined>;
  /** Refreshes what the backend knows of the session's directories. */
  refreshSessionState?(ptyId: string): Promise<void>;
}

export interface ExecOnSessionOptions {
  /** Written to the command's standard input, which is then closed. */
  stdin?: string;
  /** Answers at once with a stream in place of collected output. */
  streamStdout?: boolean;
}

export interface ExecOnSessionResult {
  stdout: string;
  stderr: string;
  stdoutStream?: AsyncIterable<Uint8Array>;
}

/** A backend's private completion channel for one command; polls may change it. */
export interface CommandTrackingToken {
  mode: 'windows-powershell-sidecar';
  baselineSequence: number;
  awaitingInitialFreshMarker: boolean;
  dispatchMode?: 'prompt-file';
  displayMode?: 'synthetic-transcript';
  commandRequestPath?: string;
  commandOutputPath?: string;
  /** Set by the terminal service right after the command went out. */
  dispatchedAtMs?: number;
}

export interface CommandTrackingUpdate {
  mode: 'windows-powershell-sidecar';
  sequence: number;
  exitCode?: number;
  cwd?: string;
  homeDir?: string;
  output?: string;
}

export interface FileStat {
  exists: boolean;
  isDirectory: boolean;
  /** Present for something that exists and is not a directory. */
  size?: number;
  /** The access rights, where the machine tells them. */
  mode?: number;
  /** A pipe, a socket or a device: it has no content to copy. */
  isSpecial?: true;
}

export interface FileChunkRead {
  chunk: Uint8Array;
  bytesRead: number;
  totalSize: number;
  nextOffset: number;
  eof: boolean;
}

export interface FileChunkWrite {
  writtenBytes: number;
  nextOffset: number;
}

export interface FileChunkWriteOptions {
  /** A write at offset 0 starts a new content. */
  truncate?: boolean;
  /** This is the file's last chunk. */
  close?: boolean;
}

export interface FileCopyProgress {
  bytesTransferred: number;
  totalBytes: number;
  eof: boolean;
}

export interface FileCopyOptions {
  signal?: AbortSignal;
  onProgress?: (progress: FileCopyProgress) => void;
}

/** The file operations of a backend whose machine has files; links are followed by `statFile` only. */
export interface TerminalFileSystemBackend {
  readFile(ptyId: string, path: string): Promise<Uint8Array>;
  writeFile(ptyId: string, path: string, text: string): Promise<void>;
  writeFileBytes(ptyId: string, path: string, bytes: Uint8Array): Promise<void>;
  readFileChunk(
    ptyId: string,
    path: string,
    offset: number,
    chunkSize: number,
    options?: { totalSizeHint?: number },
  ): Promise<FileChunkRead>;
  writeFileChunk(
    ptyId: string,
    path: string,
    offset: number,
    content: Uint8Array | string,
    options?: FileChunkWriteOptions,
  ): Promise<FileChunkWrite>;
  statFile(ptyId: string, path: string): Promise<FileStat>;
  listDirectory(ptyId: string, path: string): Promise<FileSystemEntry[]>;
  createDirectory(ptyId: string, path: string, mode?: number): Promise<void>;
  /** Refuses a path that exists. */
  createFile(ptyId: string, path: string, mode?: number): Promise<void>;
  deletePath(ptyId: string, path: string, options?: { recursive?: boolean }): Promise<void>;
  renamePath(ptyId: string, sourcePath: string, targetPath: string): Promise<void>;
  /** Waits until files are on the machine's disk, so that they outlive a power failure. */
  syncFiles?(ptyId: string, paths: readonly string[]): Promise<void>;
  /** The one path of a file that links give several. Fails for a missing file. */
  realPath?(ptyId: string, path: string): Promise<string>;
  /** Copies a whole file of the tab's machine to the host's disk. */
  downloadFileToLocalPath?(
    ptyId: string,
    sourcePath: string,
    localTargetPath: string,
    options?: FileCopyOptions,
  ): Promise<{ totalBytes: number }>;
  /** Writes a whole file from its pieces, as an upload does: a new one gets `mode`, an earlier one keeps its rights. */
  receiveFile?(ptyId: string, path: string, pieces: AsyncIterable<Uint8Array>, mode: number): Promise<void>;
  /** Copies a whole file of the host's disk to the tab's machine. */
  uploadFileFromLocalPath?(
    ptyId: string,
    localSourcePath: string,
    targetPath: string,
    options?: FileCopyOptions,
  ): Promise<{ totalBytes: number }>;
}

const REQUIRED_FILE_OPERATIONS = [
  'readFile',
  'writeFile',
  'writeFileBytes',
  'readFileChunk',
  'writeFileChunk',
  'statFile',
  'listDirectory',
  'createDirectory',
  'createFile',
  'deletePath',
  'renamePath',
] as const satisfies (keyof TerminalFileSystemBackend)[];

/** True when the backend offers the whole file surface. */
export function isTerminalFileSystemBackend(
  backend: TerminalBackend,
): backend is TerminalBackend & TerminalFileSystemBackend {
  const operations = backend as Partial<TerminalFileSystemBackend>;
  return REQUIRED_FILE_OPERATIONS.every((name) => typeof operations[name] === 'function');
}
