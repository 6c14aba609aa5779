import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import {
  resolveWindowsShellTracking,
  type WindowsShellTracking,
} from '../windows/windowsPowerShellTrackingLocal.ts';
import { buildWindowsPowerShellEncodedCommand } from '../windows/windowsPowerShellTrackingScript.ts';
import { buildBashStartFile, buildZshStartFiles } from './shellIntegrationScripts.ts';

/** How a shell is started so that it reports the end, exit code and directory of every command. */
export interface ShellIntegration extends Partial<WindowsShellTracking> {
  args: string[];
  envOverrides: Record<string, string>;
  /** Whether the shell reports the end of every command in its output. */
  printsMarkers: boolean;
  /** Whether a shell that reports nothing speaks the language of `sh`. */
  isPosixShell?: boolean;
  /** A directory made for this one shell, to be removed when it has ended. */
  tmpPath?: string;
  /** Whether the shell says when it is ready; what it prints before that is of no use to anybody. */
  announcesReadiness?: boolean;
}

const PLAIN_POSIX_SHELL = /^(?:a|da|k|mk|ya)?sh$/;

/** Prepares the integration of the shell at `shellPath`; a shell that none is known for starts bare. */
export function buildShellIntegration(
  shellPath: string,
  environment: NodeJS.ProcessEnv = process.env,
): ShellIntegration {
  const shell = basename(shellPath).toLowerCase();
  if (shell.includes('zsh')) return integrateZsh(environment.ZDOTDIR);
  if (shell.includes('bash')) return integrateBash();
  if (/powershell|pwsh|cmd\.exe/.test(shell)) return integratePowerShell(shell);
  return { args: [], envOverrides: {}, printsMarkers: false, isPosixShell: PLAIN_POSIX_SHELL.test(shell) };
}

function integrateZsh(userZdotdir: string | undefined): ShellIntegration {
  const tmpPath = mkdtempSync(join(tmpdir(), 'korvash-zsh-'));
  for (const [name, text] of Object.entries(buildZshStartFiles(tmpPath, userZdotdir))) {
    writeFileSync(join(tmpPath, name), text);
  }
  return { args: ['-l', '-i'], envOverrides: { ZDOTDIR: tmpPath }, printsMarkers: true, tmpPath };
}

function integrateBash(): ShellIntegration {
  const tmpPath = mkdtempSync(join(tmpdir(), 'korvash-bash-'));
  const startFile = join(tmpPath, 'bashrc');
  writeFileSync(startFile, buildBashStartFile());
  return {
    args: ['--noprofile', '--rcfile', startFile, '-i'],
    envOverrides: {},
    printsMarkers: true,
    tmpPath,
  };
}

/** cmd.exe has no prompt that could report; a tab with it runs PowerShell and falls back to cmd.exe after that. */
function integratePowerShell(shell: string): ShellIntegration {
  const tracking = resolveWindowsShellTracking(shell);
  return {
    args: [
      ...(shell.includes('cmd.exe') ? ['/K', 'powershell'] : []),
      ...['-NoLogo', '-NoProfile', '-NoExit'],
      ...['-EncodedCommand', buildWindowsPowerShellEncodedCommand(tracking)],
    ],
    envOverrides: {},
    printsMarkers: tracking.commandTrackingMode === 'shell-integration',
    announcesReadiness: true,
    ...tracking,
  };
}
