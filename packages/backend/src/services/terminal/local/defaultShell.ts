/** What a tab of this machine runs unless it names a shell. */
export function defaultShell(
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string {
  // Git Bash names itself to all that is started from it, by a path that Windows does not know.
  if (platform === 'win32') return 'powershell.exe';
  return environment.SHELL || (platform === 'darwin' ? '/bin/zsh' : '/bin/bash');
}
