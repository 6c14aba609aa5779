import { basename, join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { encodePowerShellCommand } from '../windows/windowsPowerShellTracking.ts';
import {
  resolveWindowsShellTracking,
  type WindowsShellTracking,
} from '../windows/windowsPowerShellTrackingLocal.ts';
import { buildWindowsPowerShellEncodedCommand } from '../windows/windowsPowerShellTrackingScript.ts';
import { createShellNumber, POWERSHELL_HOOKS } from './hookScripts.ts';
import {
  buildBashHooksFile,
  buildBashStartFile,
  buildFishHooksFile,
  buildFishStartFiles,
  buildZshStartFiles,
} from './shellIntegrationScripts.ts';
import { writeStartFiles } from './startFiles.ts';

/** How a shell is started so that it reports the end, exit code and directory of every command. */
export interface ShellIntegration extends Partial<WindowsShellTracking> {
  args: string[];
  envOverrides: Record<string, string>;
  /** The number in the shell's reports, also where it makes none; absent of a PowerShell that draws one itself. */
  shellNumber?: number;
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
  if (/powershell|pwsh|cmd\.exe/.test(shell)) return integratePowerShell(shell);
  const shellNumber = createShellNumber();
  return { shellNumber, ...integrateUnixShell(shell, shellNumber, environment.ZDOTDIR) };
}

function integrateUnixShell(
  shell: string,
  shellNumber: number,
  userZdotdir: string | undefined,
): ShellIntegration {
  const bare = { args: [], envOverrides: {}, printsMarkers: false };
  if (shell === 'fish') return integrateFish(shellNumber);
  const isZsh = shell.includes('zsh');
  if (!isZsh && !shell.includes('bash')) return { ...bare, isPosixShell: PLAIN_POSIX_SHELL.test(shell) };
  return log.attempt(`Preparing the start files of ${shell}`, { ...bare, isPosixShell: true }, () =>
    isZsh ? integrateZsh(shellNumber, userZdotdir) : integrateBash(shellNumber, userZdotdir),
  );
}

/** Other users may read the command line, which holds the hooks only where there is no room for a file. */
function integrateFish(shellNumber: number): ShellIntegration {
  const hooks = buildFishHooksFile(shellNumber);
  const start = (command: string) => ({
    args: ['--init-command', command],
    envOverrides: {},
    printsMarkers: true,
    isPosixShell: false,
  });
  return log.attempt('Preparing the start file of fish', start(hooks), () => {
    const tmpPath = writeStartFiles('fish', () => ({ hooks }));
    return { ...start(`source ${quotePosixWord(join(tmpPath, 'hooks'))}`), tmpPath };
  });
}

function integrateZsh(shellNumber: number, userZdotdir: string | undefined): ShellIntegration {
  const tmpPath = writeStartFiles('zsh', (folder) => buildZshStartFiles(shellNumber, folder, userZdotdir));
  return { args: ['-l', '-i'], envOverrides: { ZDOTDIR: tmpPath }, printsMarkers: true, tmpPath };
}

function integrateBash(shellNumber: number, userZdotdir: string | undefined): ShellIntegration {
  const tmpPath = writeStartFiles('bash', (folder) => ({
    bashrc: buildBashStartFile(shellNumber, folder, userZdotdir),
    hooks: buildBashHooksFile(shellNumber),
    ...buildZshStartFiles(shellNumber, folder, userZdotdir),
    ...buildFishStartFiles(shellNumber, folder),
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
  const printsMarkers = tracking.commandTrackingMode === 'shell-integration';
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
    shellNumber: printsMarkers ? undefined : createShellNumber(),
    printsMarkers,
    isPosixShell: false,
    announcesReadiness: true,
    ...tracking,
  };
}
