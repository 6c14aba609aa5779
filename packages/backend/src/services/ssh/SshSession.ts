import type { SshConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { Client, ClientChannel } from 'ssh2';
import { createShellNumber } from '../terminal/shell/hookScripts.ts';
import { OwnReports } from '../terminal/shell/OwnReports.ts';
import {
  normalizeReportedDirectory,
  type ReportedDirectories,
} from '../terminal/shell/shellIntegrationMarkers.ts';
import { type StatusKind, statusLine } from '../terminal/statusLines.ts';
import type { SessionEnd } from '../terminal/TerminalBackend.ts';
import { normalizeTerminalResizeTarget, type TerminalSize } from '../terminal/tabs/terminalRuntimeConfig.ts';
import type { WindowsPowerShellTrackingChannel } from '../terminal/windows/windowsPowerShellTrackingChannel.ts';
import { SystemInfoQuery } from './SystemInfoQuery.ts';
import { isAbsoluteRemotePath, normalizeRemotePath } from './sftp/remotePaths.ts';
import { SharedSftp } from './sftp/SharedSftp.ts';
import { sftpRealpath } from './sftp/sftpRequests.ts';
import { TransferChannels } from './sftp/TransferChannels.ts';

const log = logger('SSH');

/** One SSH tab from its first attempt to connect to its end. A session that has ended neither says nor does anything. */
export class SshSession {
  readonly config: SshConnectionConfig;
  readonly dataCallbacks = new Listeners<[text: string]>();
  readonly exitCallbacks = new Listeners<[code: number, commandCode?: number, end?: SessionEnd]>((error) =>
    log.error('An exit callback failed:', error),
  );
  /** Closes everything that was opened for the session, the latest first. */
  readonly resources = new DisposableStack();
  readonly sftp: SharedSftp;
  readonly transferChannels: TransferChannels;
  readonly systemInfo: SystemInfoQuery;

  initializationState: 'initializing' | 'ready' | 'failed' = 'initializing';
  /** Whether the start files of the shell have asked the user something. */
  isAsking = false;
  /** Whether the user has typed something since the last line feed of the start files. */
  isAnswering = false;
  /** Nobody has asked for it now, so it waits its turn to log in. */
  returnsByItself = false;
  refusal = '';
  /** A login that cannot even be tried fares no better the next time. */
  outlook: SessionEnd | undefined = 'refused';
  /** Whether the shell reports the end of its commands; unknown until it is ready. */
  hasShellIntegration: boolean | undefined;
  isPosixShell: boolean | undefined;
  /** Why nobody can run a command in the shell, where that is so. */
  commandRefusal: string | undefined;
  /** Some servers give none. */
  hasTerminal = true;
  /** What has gone wrong on the way to the shell, as the lines that told of it. */
  readonly startFailures: string[] = [];
  /** Present for a PowerShell that reports its commands through files. */
  tracking: WindowsPowerShellTrackingChannel | undefined;
  /** What is left to do on the remote machine when the session has ended; the connection stays open for it. */
  lastWork: (() => Promise<void>) | undefined;
  /** The authenticated connection, where more than one channel may be opened on it. */
  client: Client | undefined;
  cwd: string | undefined;
  homeDir: string | undefined;

  /** The number that its shell is told, to be known by its reports. */
  readonly shellNumber = createShellNumber();

  readonly #onEnd: () => void;
  #isDevice = false;
  readonly #remoteOsKnown = Promise.withResolvers<RemoteOs | undefined>();
  #remoteOs: RemoteOs | undefined;
  #channel: ClientChannel | undefined;
  #size: TerminalSize;
  #isOutputPaused = false;
  readonly reports = new OwnReports((directories) => {
    this.hasShellIntegration = this.hasTerminal;
    this.learnDirectories(directories);
  }, this.shellNumber);

  constructor(config: SshConnectionConfig, onEnd: () => void) {
    this.config = config;
    this.sftp = new SharedSftp(config.id);
    this.transferChannels = new TransferChannels(this.sftp);
    this.#size = normalizeTerminalResizeTarget(config.cols, config.rows) ?? { cols: 80, rows: 24 };
    this.#onEnd = onEnd;
    this.systemInfo = new SystemInfoQuery(this);
    this.resources.defer(() => this.#remoteOsKnown.resolve(undefined));
  }

  get hasEnded(): boolean {
    return this.resources.disposed;
  }

  get size(): TerminalSize {
    return this.#size;
  }

  get remoteOs(): RemoteOs | undefined {
    return this.#remoteOs;
  }

  set remoteOs(remoteOs: RemoteOs) {
    this.#remoteOs = remoteOs;
    this.#remoteOsKnown.resolve(remoteOs);
  }

  /** The remote OS as soon as it is known; nothing when the session ends before. */
  get remoteOsKnown(): Promise<RemoteOs | undefined> {
    return this.#remoteOsKnown.promise;
  }

  emit(text: string): void {
    if (this.hasEnded || !text) return;
    this.dataCallbacks.notify(text);
  }

  /** Tells the user, in the tab's own output, how the connection proceeds. */
  report(kind: StatusKind, text: string): void {
    if (this.hasEnded) return;
    log.info(text);
    const line = statusLine(kind, text);
    if (kind === 'failure' && this.initializationState === 'initializing') this.startFailures.push(line);
    this.emit(line);
  }

  /** Takes output of the running shell. */
  receive(text: string): void {
    const output = this.reports.filter(text);
    this.emit(this.hasTerminal ? output : output.replace(/\r?\n/g, '\r\n'));
  }

  /** Whether it is no shell that reads the commands, but a switch or the like, which runs no programs. */
  get isDevice(): boolean {
    return this.#isDevice;
  }

  becomeDevice(): void {
    this.#isDevice = true;
    this.client = undefined;
    this.sftp.leave();
    this.initializationState = 'ready';
    this.hasShellIntegration = false;
    this.isPosixShell = false;
  }

  learnDirectories({ cwd, homeDir }: ReportedDirectories): void {
    const isAbsolute = (path: string) => isAbsoluteRemotePath(normalizeRemotePath(path, this.remoteOs));
    this.cwd = normalizeReportedDirectory(cwd, isAbsolute) ?? this.cwd;
    this.homeDir = normalizeReportedDirectory(homeDir, isAbsolute) ?? this.homeDir;
  }

  /** The home directory as the shell reported it, else the directory in which file operations start. */
  async getHomeDir(): Promise<string | undefined> {
    if (this.homeDir) return this.homeDir;
    try {
      const start = normalizeRemotePath(await sftpRealpath(await this.sftp.get(), '.'), this.remoteOs);
      this.homeDir ??= start;
      this.cwd ??= start;
    } catch {
      // The shell may yet report it.
    }
    return this.homeDir;
  }

  /** Connects the shell's channel to the tab. */
  attachChannel(channel: ClientChannel): void {
    this.#channel = channel;
    this.#applySize();
    if (this.#isOutputPaused) channel.pause();
  }

  write(text: string): void {
    // Without a terminal nobody takes Enter for a line end, and an interrupt would be a letter of the next command.
    const keys = this.hasTerminal ? text : text.replaceAll('\x03', '').replaceAll('\r', '\n');
    if (this.#channel?.writable) this.#channel.write(keys);
  }

  resize(cols: number, rows: number): void {
    const size = normalizeTerminalResizeTarget(cols, rows);
    if (!size) return;
    this.#size = size;
    this.#applySize();
  }

  #applySize(): void {
    this.#channel?.setWindow(this.#size.rows, this.#size.cols, 0, 0);
  }

  /** While nobody reads, the server stops sending and the remote program waits. */
  setOutputPaused(isPaused: boolean): void {
    this.#isOutputPaused = isPaused;
    if (isPaused) this.#channel?.pause();
    else this.#channel?.resume();
  }

  /** Ends the session and reports it, once. */
  end(code: number, commandCode?: number, end?: SessionEnd): void {
    if (this.hasEnded) return;
    this.close();
    this.exitCallbacks.notify(code, commandCode, end);
  }

  /** Ends the session without a word. */
  close(): void {
    if (this.hasEnded) return;
    // What its shell still says must not go on with a start that is over.
    if (this.initializationState === 'initializing') this.initializationState = 'failed';
    this.#onEnd();
    try {
      this.resources.dispose();
    } catch {
      // What could not be closed was gone already, as after a lost connection.
    }
  }
}
