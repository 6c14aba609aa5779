import type { Client, SFTPWrapper } from 'ssh2';
import {
  type PromptMarkerState,
  parseWindowsPromptMarkerFile,
  parseWindowsPromptMarkerLine,
  WINDOWS_POWERSHELL_COMMAND_OUTPUT_FILE_PREFIX,
  WINDOWS_POWERSHELL_COMMAND_REQUEST_FILE_PREFIX,
  WINDOWS_POWERSHELL_REMOTE_SIDECAR_DIR_NAME,
} from '../../terminal/windows/windowsPowerShellTracking.ts';
import type { TrackingFiles } from '../../terminal/windows/windowsPowerShellTrackingChannel.ts';
import { normalizeRemotePath } from '../sftp/remotePaths.ts';
import type { SharedSftp } from '../sftp/SharedSftp.ts';
import { readRange } from '../sftp/sftpRanges.ts';
import {
  closeQuietly,
  isNoSuchFile,
  SFTP_OPEN,
  sftpOpen,
  sftpRmdir,
  sftpStat,
  sftpUnlink,
} from '../sftp/sftpRequests.ts';
import { execCollect } from '../sshExec.ts';
import { buildReadFileCommand, buildReadMarkerCommand, buildResetCommand } from './windowsScripts.ts';

/** The last prompt stands at the end of the marker file. */
const WINDOWS_PROMPT_MARKER_TAIL_BYTES = 8192;

const DEFAULT_TEMPORARY_DIRECTORY = 'C:/Windows/Temp';

/** The directory on the remote machine in which all its tabs keep their tracking files. */
export function buildWindowsPromptMarkerDirectory(tempPath: string | undefined): string {
  const directory = normalizeRemotePath(tempPath?.trim() || DEFAULT_TEMPORARY_DIRECTORY, 'windows').replace(
    /\/+$/,
    '',
  );
  return `${directory}/${WINDOWS_POWERSHELL_REMOTE_SIDECAR_DIR_NAME}`;
}

/**
 * The files through which a PowerShell on an old Windows reports its commands. They are read over SFTP; where that
 * fails, or the time of a change must be exact, a PowerShell beside the tab's own reads them.
 */
export class RemoteTrackingFiles implements TrackingFiles {
  readonly promptMarkerPath: string;
  readonly commandRequestPath: string;
  readonly commandOutputPath: string;
  readonly #directory: string;
  readonly #client: Client;
  readonly #sftp: SharedSftp;

  constructor(directory: string, tabId: string, client: Client, sftp: SharedSftp) {
    const file = (prefix: string, extension: string) => `${directory}/${prefix}${tabId}.${extension}`;
    this.promptMarkerPath = file('korvash-prompt-', 'log');
    this.commandRequestPath = file(WINDOWS_POWERSHELL_COMMAND_REQUEST_FILE_PREFIX, 'b64');
    this.commandOutputPath = file(WINDOWS_POWERSHELL_COMMAND_OUTPUT_FILE_PREFIX, 'txt');
    this.#directory = directory;
    this.#client = client;
    this.#sftp = sftp;
  }

  async readMarker({ needsExactTime }: { needsExactTime: boolean }): Promise<PromptMarkerState | null> {
    if (needsExactTime) return this.#readMarkerViaExec();
    try {
      return await this.#readMarkerViaSftp();
    } catch (error) {
      return this.#readMarkerViaExec().catch(() => {
        throw error;
      });
    }
  }

  async #readMarkerViaSftp(): Promise<PromptMarkerState | null> {
    const sftp = await this.#sftp.get();
    try {
      const { size, mtime } = await sftpStat(sftp, this.promptMarkerPath);
      const length = Math.min(size, WINDOWS_PROMPT_MARKER_TAIL_BYTES);
      const state = parseWindowsPromptMarkerFile(
        await this.#read(sftp, this.promptMarkerPath, size - length, length),
      );
      return state && { ...state, modifiedAtMs: mtime * 1000 };
    } catch (error) {
      if (isNoSuchFile(error)) return null;
      throw error;
    }
  }

  async #readMarkerViaExec(): Promise<PromptMarkerState | null> {
    const { stdout } = await execCollect(this.#client, buildReadMarkerCommand(this.promptMarkerPath));
    if (!stdout.trim()) return null;
    let marker: { line?: unknown; ageMs?: unknown };
    try {
      marker = JSON.parse(stdout);
    } catch {
      // A profile or policy of the machine has printed something of its own.
      return parseWindowsPromptMarkerFile(stdout);
    }
    const state = parseWindowsPromptMarkerLine(String(marker.line));
    const { ageMs } = marker;
    // The remote clock may be slow or fast, but both count the time since then alike.
    return state && { ...state, ...(typeof ageMs === 'number' && { modifiedAtMs: Date.now() - ageMs }) };
  }

  async resetMarker(): Promise<boolean> {
    return execCollect(this.#client, buildResetCommand(this.promptMarkerPath)).then(
      () => true,
      () => false,
    );
  }

  async readOutput({ needsExactTime }: { needsExactTime: boolean }): Promise<string | undefined> {
    const viaExec = async () => {
      const { stdout } = await execCollect(this.#client, buildReadFileCommand(this.commandOutputPath));
      return stdout || undefined;
    };
    const reading = needsExactTime ? viaExec() : this.#readOutputViaSftp().catch(viaExec);
    return (await reading.catch(() => undefined))?.replace(/^\ufeff/, '');
  }

  async #readOutputViaSftp(): Promise<string | undefined> {
    const sftp = await this.#sftp.get();
    try {
      const { size } = await sftpStat(sftp, this.commandOutputPath);
      return await this.#read(sftp, this.commandOutputPath, 0, size);
    } catch (error) {
      if (isNoSuchFile(error)) return undefined;
      throw error;
    }
  }

  async #read(sftp: SFTPWrapper, path: string, position: number, length: number): Promise<string> {
    if (length === 0) return '';
    const handle = await sftpOpen(sftp, path, SFTP_OPEN.read);
    try {
      return (await readRange(sftp, handle, position, length)).toString();
    } finally {
      closeQuietly(sftp, handle);
    }
  }

  /** Removes the files, and their directories when no other tab uses them. What stays behind is swept by a later tab. */
  async remove(): Promise<void> {
    const sftp = this.#sftp.channel;
    if (!sftp) return;
    await Promise.allSettled([
      sftpUnlink(sftp, this.promptMarkerPath),
      sftpUnlink(sftp, this.commandRequestPath),
      sftpUnlink(sftp, this.commandOutputPath),
      sftpRmdir(sftp, this.#directory),
      sftpRmdir(sftp, this.#directory.slice(0, this.#directory.lastIndexOf('/'))),
    ]);
  }
}
