import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { buildBashStartFile, buildZshStartFiles } from './shellIntegrationScripts.ts';

/** How a shell is started so that it reports the end, exit code and directory of every command. */
export interface ShellIntegration {
  args: string[];
  envOverrides: Record<string, string>;
  /** Whether the shell reports the end of every command in its output. */
  printsMarkers: boolean;
  /** A directory made for this one shell, to be removed when it has ended. */
  tmpPath?: string;
}

/** Prepares the integration of the shell at `shellPath`; a shell that none is known for starts bare. */
export function buildShellIntegration(
  shellPath: string,
  environment: NodeJS.ProcessEnv = process.env,
): ShellIntegration {
  const shell = basename(shellPath).toLowerCase();
  if (shell.includes('zsh')) return integrateZsh(environment.ZDOTDIR);
  if (shell.includes('bash')) return integrateBash();
  return { args: [], envOverrides: {}, printsMarkers: false };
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
