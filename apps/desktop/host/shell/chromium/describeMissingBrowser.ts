import { readFileSync } from 'node:fs';
import { parseEnv } from 'node:util';

/** What installs Chromium, by the system's ID in /etc/os-release. */
const INSTALL_COMMANDS: Record<string, string> = {
  debian: 'sudo apt-get install chromium',
  ubuntu: 'sudo snap install chromium',
  fedora: 'sudo dnf install chromium',
  arch: 'sudo pacman -S chromium',
};

export function describeMissingBrowser(
  { TOVREL_BROWSER }: NodeJS.ProcessEnv = process.env,
  osRelease = '/etc/os-release',
): string {
  const named = TOVREL_BROWSER?.trim();
  if (named) return `TOVREL_BROWSER names ${named}, which is no program that can be run.`;
  const command = findInstallCommand(osRelease);
  return `Tovrel draws its window with a Chromium browser: install Chromium, Chrome, Edge or Brave${
    command ? ` (here: ${command})` : ''
  }, or name another browser that is built on Chromium in TOVREL_BROWSER.`;
}

function findInstallCommand(osRelease: string): string | undefined {
  try {
    const { ID = '', ID_LIKE = '' } = parseEnv(readFileSync(osRelease, 'utf8'));
    // Other systems that come from Ubuntu have the package that Debian has.
    const family = ['debian', 'arch'].find((id) => ID_LIKE.split(' ').includes(id)) ?? '';
    return INSTALL_COMMANDS[ID] ?? INSTALL_COMMANDS[family];
  } catch {
    // Other systems have no such file.
    return undefined;
  }
}
