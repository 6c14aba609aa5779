import { rmSync } from 'node:fs';
import { arch, homedir, hostname, platform, release } from 'node:os';
import { isAbsolute } from 'node:path';
import type { IPty } from '@lydell/node-pty';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { RemoteOs, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { findProgram } from '../../../util/processes/findProgram.ts';
import { utf8Locale } from '../../../util/processes/utf8Locale.ts';
import { OwnReports } from '../shell/OwnReports.ts';
import { buildShellIntegration, type ShellIntegration } from '../shell/shellIntegration.ts';
import { normalizeReportedDirectory, type ReportedDirectories } from '../shell/shellIntegrationMarkers.ts';
import { ReadinessHold } from '../shell/shellIntegrationReadiness.ts';
import { findActivity, LIST_PROCESSES, PROCESSES_UNLISTED, type ShellActivity } from '../shellActivity.ts';
import { statusLine } from '../statusLines.ts';
import type {
  CommandTrackingToken,
  CommandTrackingUpdate,
  ExecOnSessionOptions,
  ExecOnSessionResult,
  TerminalBackend,
  TerminalFileSystemBackend,
} from '../TerminalBackend.ts';
import { WindowsPowerShellTrackingChannel } from '../windows/windowsPowerShellTrackingChannel.ts';
import {
  cleanupStaleWindowsSidecarTempDirs,
  localTrackingFiles,
} from '../windows/windowsPowerShellTrackingLocal.ts';
import { defaultShell } from './defaultShell.ts';
import { foregroundCommand, foregroundPid } from './foregroundCommand.ts';
import { hangUp } from './hangUp.ts';
import { runLocalCommand } from './localCommand.ts';
import { COLOR_SUPPORT, localEnvironment, TERMINAL_TYPE } from './localEnvironment.ts';
import { localFiles } from './localFiles.ts';
import { keepUnreadOutput } from './localUnreadOutput.ts';
import { PtyInput } from './PtyInput.ts';
import { lineOf } from './ptyLine.ts';
import { ReadJoiner } from './ReadJoiner.ts';
import { startDirectory } from './startDirectory.ts';

const IS_WINDOWS = process.platform === 'win32';

const PASTE_REFUSED = `\r\n${statusLine('warning', 'This input is too long to wait for the program here: none of it was typed.')}`;

/** One running shell and everything that is known of it. */
interface LocalPtyInstance {
  pty: IPty;
  /** Absent where node-pty itself never waits for a program to read. */
  input?: PtyInput;
  dataCallbacks: Listeners<[data: string]>;
  exitCallbacks: Listeners<[code: number]>;
  reports: OwnReports;
  printsMarkers: boolean;
  isPosixShell?: boolean;
  /** Present for a PowerShell that reports through files. */
  tracking?: WindowsPowerShellTrackingChannel;
  tmpPath?: string;
  cwd: string;
  homeDir?: string;
}

/** Runs the user's shell in pseudo-terminals of this machine. */
export class NodePtyBackend implements TerminalBackend, TerminalFileSystemBackend {
  readonly #ptys = new Map<string, LocalPtyInstance>();
  /** Runs once, for the first shell that reports through files. */
  #sweep: Promise<void> | undefined;

  readonly readFile = localFiles.readFile;
  readonly writeFile = localFiles.writeFile;
  readonly writeFileBytes = localFiles.writeFileBytes;
  readonly syncFiles = localFiles.syncFiles;
  readonly realPath = localFiles.realPath;
  readonly readFileChunk = localFiles.readFileChunk;
  readonly writeFileChunk = localFiles.writeFileChunk;
  readonly statFile = localFiles.statFile;
  readonly listDirectory = localFiles.listDirectory;
  readonly createDirectory = localFiles.createDirectory;
  readonly createFile = localFiles.createFile;
  readonly deletePath = localFiles.deletePath;
  readonly renamePath = localFiles.renamePath;
  readonly downloadFileToLocalPath = localFiles.downloadFileToLocalPath;
  readonly uploadFileFromLocalPath = localFiles.uploadFileFromLocalPath;

  async spawn(config: TerminalConfig): Promise<string> {
    if (config.type !== 'local') throw new Error('NodePtyBackend only supports local connections');
    const { spawn } = await loadPty();
    const locale = await utf8Locale();

    const shell = pickShell(config.shell);
    const cwd = await startDirectory(config.cwd);
    const integration = buildShellIntegration(shell);
    let pty: IPty;
    try {
      pty = spawn(shell, integration.args, {
        name: TERMINAL_TYPE,
        cols: config.cols || 80,
        rows: config.rows || 24,
        cwd,
        env: {
          ...localEnvironment(),
          ...COLOR_SUPPORT,
          LC_ALL: locale,
          LANG: locale,
          ...integration.envOverrides,
        },
      });
    } catch (error) {
      removeTemporaryDirectory(integration.tmpPath);
      throw error;
    }

    const line = lineOf(pty);
    if (line) keepUnreadOutput(line);
    const instance: LocalPtyInstance = {
      pty,
      input: line && new PtyInput(line, () => instance.dataCallbacks.notify(PASTE_REFUSED)),
      dataCallbacks: new Listeners(),
      exitCallbacks: new Listeners(),
      reports: new OwnReports((reported) => noteDirectories(instance, reported), integration.shellNumber),
      printsMarkers: integration.printsMarkers,
      isPosixShell: integration.isPosixShell,
      tmpPath: integration.tmpPath,
      cwd,
    };
    instance.tracking = this.#openTrackingChannel(instance, integration);
    this.#ptys.set(config.id, instance);

    const deliver = (text: string) => this.#deliver(instance, text);
    const answer = (text: string) => pty.write(text);
    const hold =
      IS_WINDOWS && integration.announcesReadiness ? new ReadinessHold(deliver, answer) : undefined;
    const reads = new ReadJoiner((text) => (hold ? hold.push(text) : deliver(text)));
    pty.onData((read) => reads.push(read));
    pty.onExit(({ exitCode, signal }) => {
      reads.flush();
      hold?.release();
      // A killed shell has no code of its own and must not look like one that went well.
      const code = signal ? 128 + signal : exitCode;
      instance.exitCallbacks.notify(code);
      this.#forget(config.id, instance);
    });
    return config.id;
  }

  write(ptyId: string, data: string): void {
    const instance = this.#ptys.get(ptyId);
    if (instance) (instance.input ?? instance.pty).write(data);
  }

  resize(ptyId: string, cols: number, rows: number): void {
    try {
      this.#ptys.get(ptyId)?.pty.resize(cols, rows);
    } catch {
      // The shell has just ended; its exit is on the way.
    }
  }

  kill(ptyId: string): void {
    const instance = this.#ptys.get(ptyId);
    if (!instance) return;
    instance.dataCallbacks.clear();
    instance.input?.clear();
    // A line that nobody reads would hold the report of its end back.
    instance.pty.resume();
    hangUp(instance.pty);
    this.#forget(ptyId, instance);
  }

  onData(ptyId: string, callback: (data: string) => void): void {
    this.#ptys.get(ptyId)?.dataCallbacks.add(callback);
  }

  onExit(ptyId: string, callback: (code: number) => void): void {
    this.#ptys.get(ptyId)?.exitCallbacks.add(callback);
  }

  setOutputPaused(ptyId: string, paused: boolean): void {
    const pty = this.#ptys.get(ptyId)?.pty;
    if (paused) pty?.pause();
    else pty?.resume();
  }

  getForegroundCommand(ptyId: string): string[] | undefined {
    const pty = this.#ptys.get(ptyId)?.pty;
    // On Windows node-pty answers the terminal's type.
    return IS_WINDOWS ? undefined : pty && (foregroundCommand(pty.pid) ?? [pty.process]);
  }

  hasForegroundJob(ptyId: string): boolean | undefined {
    const shellPid = this.#ptys.get(ptyId)?.pty.pid;
    const pid = shellPid && foregroundPid(shellPid);
    return pid ? pid !== shellPid : undefined;
  }

  getCwd(ptyId: string): string | undefined {
    return this.#ptys.get(ptyId)?.cwd;
  }

  async getHomeDir(ptyId: string): Promise<string> {
    return this.#ptys.get(ptyId)?.homeDir ?? homedir();
  }

  getRemoteOs(): RemoteOs {
    return IS_WINDOWS ? 'windows' : 'unix';
  }

  async getSystemInfo(): Promise<TerminalSystemInfo> {
    return {
      os: platform(),
      platform: platform(),
      release: release(),
      arch: arch(),
      hostname: hostname(),
      isRemote: false,
      shell: defaultShell(),
    };
  }

  hasShellIntegration(ptyId: string): boolean | undefined {
    return this.#ptys.get(ptyId)?.printsMarkers;
  }

  isPosixShell(ptyId: string): boolean | undefined {
    return this.#ptys.get(ptyId)?.isPosixShell;
  }

  async getActivity(ptyId: string, limitMs?: number): Promise<ShellActivity | undefined> {
    const shellPid = this.#ptys.get(ptyId)?.pty.pid;
    if (IS_WINDOWS || !shellPid) return undefined;
    const listing = await this.execOnSession(ptyId, LIST_PROCESSES, limitMs);
    if (!listing) throw new Error(PROCESSES_UNLISTED);
    return findActivity(listing.stdout, [shellPid]);
  }

  async execOnSession(
    _ptyId: string,
    command: string,
    timeoutMs = 6000,
    options: ExecOnSessionOptions = {},
  ): Promise<ExecOnSessionResult | null> {
    return runLocalCommand(command, timeoutMs, options.stdin).catch(() => null);
  }

  async prepareCommandTracking(ptyId: string): Promise<CommandTrackingToken | undefined> {
    return this.#ptys.get(ptyId)?.tracking?.prepare();
  }

  async pollCommandTracking(
    ptyId: string,
    token: CommandTrackingToken,
  ): Promise<CommandTrackingUpdate | undefined> {
    return this.#ptys.get(ptyId)?.tracking?.poll(token);
  }

  async refreshSessionState(ptyId: string): Promise<void> {
    await this.#ptys.get(ptyId)?.tracking?.refresh();
  }

  #openTrackingChannel(
    instance: LocalPtyInstance,
    { promptMarkerPath, commandRequestPath, commandOutputPath }: ShellIntegration,
  ): WindowsPowerShellTrackingChannel | undefined {
    if (!promptMarkerPath) return undefined;
    this.#sweep ??= cleanupStaleWindowsSidecarTempDirs();
    const files = localTrackingFiles({ promptMarkerPath, commandRequestPath, commandOutputPath });
    return new WindowsPowerShellTrackingChannel(files, (reported) => noteDirectories(instance, reported));
  }

  #deliver(instance: LocalPtyInstance, text: string): void {
    const output = instance.reports.filter(text);
    if (output) instance.dataCallbacks.notify(output);
  }

  /** An exit callback may have started another shell under the same id; that one stays. */
  #forget(ptyId: string, instance: LocalPtyInstance): void {
    if (this.#ptys.get(ptyId) === instance) this.#ptys.delete(ptyId);
    removeTemporaryDirectory(instance.tmpPath);
  }
}

function noteDirectories(instance: LocalPtyInstance, { cwd, homeDir }: ReportedDirectories): void {
  instance.cwd = normalizeReportedDirectory(cwd, isAbsolute) ?? instance.cwd;
  instance.homeDir = normalizeReportedDirectory(homeDir, isAbsolute) ?? instance.homeDir;
}

/** Loaded at the first local tab, so that a host without the native module still serves the other tab kinds. */
async function loadPty(): Promise<typeof import('@lydell/node-pty')> {
  try {
    return await import('@lydell/node-pty');
  } catch (error) {
    throw new Error(
      'node-pty is not available in this build (local PTY terminals are unavailable; ' +
        `SSH/WinRM/serial terminals still work): ${messageOf(error)}`,
      { cause: error },
    );
  }
}

/** Its whole path: by a mere name node-pty would not find it in the last folder of Windows' search path. */
function pickShell(configured: string | undefined): string {
  const wanted = configured || defaultShell();
  return findProgram([wanted, defaultShell(), '/bin/zsh', '/bin/bash', '/bin/sh']) ?? wanted;
}

/** At once, since the process may be about to end. */
function removeTemporaryDirectory(path: string | undefined): void {
  if (!path) return;
  try {
    rmSync(path, { recursive: true, force: true });
  } catch {
    // What cannot be removed is left to the system's own cleaning of its temporary directory.
  }
}
