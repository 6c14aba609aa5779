/** What keeps a service's account from logging in; sudo names it all the same. */
const BARRED = /\/(?:nologin|false|true)$/;

/** What a tab of this machine runs unless it names a shell. */
export function defaultShell(
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string {
  // Git Bash names itself to all that is started from it, by a path that Windows does not know.
  if (platform === 'win32') return 'powershell.exe';
  const { SHELL = '' } = environment;
  return (!BARRED.test(SHELL) && SHELL) || (platform === 'darwin' ? '/bin/zsh' : '/bin/bash');
}
