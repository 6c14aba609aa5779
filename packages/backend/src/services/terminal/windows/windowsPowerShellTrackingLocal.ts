import { mkdtempSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { release as hostRelease, tmpdir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { parseWindowsBuildNumber } from '@tovrel/shared/terminals/windowsBuildNumber.ts';
import { normalizeReportedDirectory } from '../shell/shellIntegrationMarkers.ts';
import {
  parseWindowsPromptMarkerFile,
  shouldUseWindowsPowerShellSidecar,
  WINDOWS_POWERSHELL_COMMAND_OUTPUT_FILE_PREFIX,
  WINDOWS_POWERSHELL_COMMAND_REQUEST_FILE_PREFIX,
  WINDOWS_POWERSHELL_LOCAL_SIDECAR_DIR_PREFIX,
  WINDOWS_POWERSHELL_SIDECAR_RETENTION_MS,
  type WindowsCommandTrackingMode,
} from './windowsPowerShellTracking.ts';
import type { TrackingFiles } from './windowsPowerShellTrackingChannel.ts';

interface TrackingPaths {
  promptMarkerPath: string;
  commandRequestPath?: string;
  commandOutputPath?: string;
}

/** How a PowerShell tab of this machine reports its commands; the paths are there when it does so through files. */
export interface WindowsShellTracking extends Partial<TrackingPaths> {
  commandTrackingMode: WindowsCommandTrackingMode;
  tmpPath?: string;
}

/** Chooses the channel for a shell by its lower-case file name, and makes the directory that files need. */
export function resolveWindowsShellTracking(
  shellBase: string,
  release = hostRelease(),
  platform = process.platform,
): WindowsShellTracking {
  const usesFiles =
    platform === 'win32' &&
    shouldUseWindowsPowerShellSidecar({
      buildNumber: parseWindowsBuildNumber(release),
      // A tab with cmd.exe runs PowerShell in it.
      shell: shellBase.includes('cmd.exe') ? 'powershell.exe' : shellBase,
      trackingChannelAvailable: true,
    });
  if (!usesFiles) return { commandTrackingMode: 'shell-integration' };

  const tmpPath = mkdtempSync(join(tmpdir(), WINDOWS_POWERSHELL_LOCAL_SIDECAR_DIR_PREFIX));
  return {
    commandTrackingMode: 'windows-powershell-sidecar',
    tmpPath,
    promptMarkerPath: join(tmpPath, 'prompt-marker.log'),
    commandRequestPath: join(tmpPath, `${WINDOWS_POWERSHELL_COMMAND_REQUEST_FILE_PREFIX}exec.b64`),
    commandOutputPath: join(tmpPath, `${WINDOWS_POWERSHELL_COMMAND_OUTPUT_FILE_PREFIX}exec.txt`),
  };
}

/** Removes what shells have left behind whose server did not end in order. */
export async function cleanupStaleWindowsSidecarTempDirs(now = Date.now()): Promise<void> {
  const names = await readdir(tmpdir()).catch(() => []);
  for (const name of names) {
    if (!name.startsWith(WINDOWS_POWERSHELL_LOCAL_SIDECAR_DIR_PREFIX)) continue;
    const path = join(tmpdir(), name);
    const status = await stat(path).catch(() => undefined);
    if (!status?.isDirectory() || now - status.mtimeMs <= WINDOWS_POWERSHELL_SIDECAR_RETENTION_MS) continue;
    // Another server may be removing it at this moment.
    await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}

/** The tracking files of a tab on this machine. Reading them never fails: what cannot be read is not there yet. */
export function localTrackingFiles({
  promptMarkerPath,
  commandRequestPath,
  commandOutputPath,
}: TrackingPaths): TrackingFiles {
  return {
    commandRequestPath,
    commandOutputPath,

    async readMarker() {
      try {
        const { mtimeMs } = await stat(promptMarkerPath);
        const state = parseWindowsPromptMarkerFile(await readFile(promptMarkerPath, 'utf8'));
        if (!state) return null;
        return {
          ...state,
          cwd: normalizeReportedDirectory(state.cwd, isAbsolute),
          homeDir: normalizeReportedDirectory(state.homeDir, isAbsolute),
          modifiedAtMs: mtimeMs,
        };
      } catch {
        return null;
      }
    },

    async resetMarker() {
      try {
        await mkdir(dirname(promptMarkerPath), { recursive: true });
        await writeFile(promptMarkerPath, '');
        return true;
      } catch {
        return false;
      }
    },

    async readOutput() {
      if (!commandOutputPath) return undefined;
      const text = await readFile(commandOutputPath, 'utf8').catch(() => undefined);
      return text?.replace(/^\ufeff/, '');
    },
  };
}
