import { basename, join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { encodePowerShellCommand } from '../windows/windowsPowerShellTracking.ts';
import {
  resolveWindowsShellTracking,
  type WindowsShellTracking,
} from '../windows/windowsPowerShellTrackingLocal.ts';
import { buildWindowsPowerShellEncodedCommand } from '../windows/windowsPowerShellTrackingScript.ts';
import { FISH_HOOKS, POWERSHELL_HOOKS } from './hookScripts.ts';
import {
  BASH_HOOKS_FILE,
  buildBashStartFile,
  buildFishStartFiles,
  buildZshStartFiles,
} from './shellIntegrationScripts.ts';
import { writeStartFiles } from './startFiles.ts';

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

const log = logger('shellIntegration');

const PLAIN_POSIX_SHELL = /^(?:a|da|k|mk|ya)?sh$/;

/**
 * Prepares the integration of the shell at `shellPath`; a shell that none is known for starts bare. So does one whose
 * start files find no room: whoever has to clear a full disk needs a shell for it.
 */
export function buildShellIntegration(
  shellPath: string,
  environment: NodeJS.ProcessEnv = process.env,
): ShellIntegration {
  const shell = basename(shellPath).toLowerCase();
  const bare = { args: [], envOverrides: {}, printsMarkers: false };
  if (/powershell|pwsh|cmd\.exe/.test(shell)) return integratePowerShell(shell);
  if (shell === 'fish')
    return { ...bare, args: ['--init-command', FISH_HOOKS], printsMarkers: true, isPosixShell: false };
  const isZsh = shell.includes('zsh');
  if (!isZsh && !shell.includes('bash')) return { ...bare, isPosixShell: PLAIN_POSIX_SHELL.test(shell) };
  return log.attempt(`Preparing the start files of ${shell}`, { ...bare, isPosixShell: true }, () =>
    isZsh ? integrateZsh(environment.ZDOTDIR) : integrateBash(environment.ZDOTDIR),
  );
}

function integrateZsh(userZdotdir: string | undefined): ShellIntegration {
  const tmpPath = writeStartFiles('zsh', (folder) => buildZshStartFiles(folder, userZdotdir));
  return { args: ['-l', '-i'], envOverrides: { ZDOTDIR: tmpPath }, printsMarkers: true, tmpPath };
}

function integrateBash(userZdotdir: string | undefined): ShellIntegration {
  const tmpPath = writeStartFiles('bash', (folder) => ({
    bashrc: buildBashStartFile(folder, userZdotdir),
    hooks: BASH_HOOKS_FILE,
    ...buildZshStartFiles(folder, userZdotdir),
    ...buildFishStartFiles(folder),
  }));
  return {
    args: ['--noprofile', '--rcfile', join(tmpPath, 'bashrc'), '-i'],
    envOverrides: {},
    printsMarkers: true,
    tmpPath,
  };
}

/** cmd.exe has no prompt that could report; a tab with it runs PowerShell and falls back to cmd.exe after that. */
function integratePowerShell(shell: string): ShellIntegration {
  const tracking = resolveWindowsShellTracking(shell);
  // Elsewhere nothing hides the start, nor need it clear the screen.
  const start =
    process.platform === 'win32'
      ? buildWindowsPowerShellEncodedCommand(tracking)
      : encodePowerShellCommand(POWERSHELL_HOOKS);
  return {
    args: [
      ...(shell.includes('cmd.exe') ? ['/K', 'powershell'] : []),
      ...['-NoLogo', '-NoProfile', '-NoExit'],
      ...['-EncodedCommand', start],
    ],
    envOverrides: {},
    printsMarkers: tracking.commandTrackingMode === 'shell-integration',
    isPosixShell: false,
    announcesReadiness: true,
    ...tracking,
  };
}
