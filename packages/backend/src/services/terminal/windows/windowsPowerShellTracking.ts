import { DAY_MS } from '@tovrel/shared/util/durations.ts';

export type WindowsCommandTrackingMode = 'shell-integration' | 'windows-powershell-sidecar';

export const WINDOWS_PROMPT_MARKER_PREFIX = '__KORVASH_PROMPT__::';
/** From this Windows build on the pseudo console passes the in-band markers through. */
export const WINDOWS_POWERSHELL_SIDECAR_BUILD_THRESHOLD = 17763;
export const WINDOWS_POWERSHELL_LOCAL_SIDECAR_DIR_PREFIX = 'korvash-winps-';
/** Below a remote machine's temporary directory. */
export const WINDOWS_POWERSHELL_REMOTE_SIDECAR_DIR_NAME = 'Korvash/prompt-markers';
/** Files that a crash has left behind are removed after this time. */
export const WINDOWS_POWERSHELL_SIDECAR_RETENTION_MS = DAY_MS;
export const WINDOWS_POWERSHELL_COMMAND_REQUEST_FILE_PREFIX = 'korvash-request-';
export const WINDOWS_POWERSHELL_COMMAND_OUTPUT_FILE_PREFIX = 'korvash-output-';

/** Whether a PowerShell on an old Windows must report through files instead of its output. */
export function shouldUseWindowsPowerShellSidecar({
  buildNumber,
  shell,
  trackingChannelAvailable,
}: {
  buildNumber: number | undefined;
  shell: string;
  trackingChannelAvailable: boolean;
}): boolean {
  return (
    trackingChannelAvailable &&
    !!buildNumber &&
    buildNumber < WINDOWS_POWERSHELL_SIDECAR_BUILD_THRESHOLD &&
    /powershell|pwsh/i.test(shell)
  );
}

/** The form of a script that PowerShell's "-EncodedCommand" switch takes. */
export function encodePowerShellCommand(script: string): string {
  return Buffer.from(script, 'utf16le').toString('base64');
}

/** A backend's reading of a prompt-marker file. */
export interface PromptMarkerState {
  sequence: number;
  exitCode?: number;
  cwd?: string;
  homeDir?: string;
  /** When the marker was written, by this machine's clock. */
  modifiedAtMs?: number;
}

/** Reads one line of a prompt-marker file; null for anything else. */
export function parseWindowsPromptMarkerLine(line: string): PromptMarkerState | null {
  const match = /^__KORVASH_PROMPT__::seq=(\d+);ec=(-?\d+);cwd_b64=([^;]+);home_b64=(.+)$/.exec(
    line.replace(/^\ufeff/, '').trim(),
  );
  if (!match) return null;
  const [, sequence, exitCode, cwd, homeDir] = match;
  return {
    sequence: Number(sequence),
    exitCode: Number(exitCode),
    cwd: decodePath(cwd!),
    homeDir: decodePath(homeDir!),
  };
}

/** The last line of a prompt-marker file that is one; null when there is none. */
export function parseWindowsPromptMarkerFile(text: string): PromptMarkerState | null {
  for (const line of text.split(/\r?\n/).reverse()) {
    const state = parseWindowsPromptMarkerLine(line);
    if (state) return state;
  }
  return null;
}

function decodePath(encoded: string): string | undefined {
  const path = Buffer.from(encoded, 'base64').toString('utf8');
  return path.replace(/[\x00-\x1f\x7f]/g, '') || undefined;
}
