/*
 * Deletes old launcher files from the places where they may lie, then the folders that this leaves
 * empty. A path has to pass two tests: its name is on the list for the platform, and its text
 * contains the marker. Failures are logged and passed over, so that one stubborn file does not
 * keep the others.
 */
import { readFileSync, rmdirSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('CLI');

const LEGACY_WINDOWS_LAUNCHERS = ['korll.cmd', 'korll-tui.cmd'];
const LEGACY_POSIX_LAUNCHERS = ['korll', 'korll-tui'];
/** Tells a launcher that an earlier version wrote from a user's own file of the same name. */
const LEGACY_LAUNCHER_MARKER = 'KORLL_BIN';

interface Machine {
  platform?: NodeJS.Platform;
  homeDir?: string;
  env?: NodeJS.ProcessEnv;
}

/** Removes the command-line launchers of earlier versions, which lead nowhere any more. */
export function cleanupDeprecatedCliLaunchers({
  platform = process.platform,
  homeDir = homedir(),
  env = process.env,
}: Machine = {}): { removedPaths: string[] } {
  const removedPaths: string[] = [];
  for (const path of resolveLegacyLauncherPaths(platform, homeDir, env).filter(isLegacyLauncherFile)) {
    try {
      // With `force`, a file that vanished after its inspection raises no error and is still
      // listed as removed.
      rmSync(path, { force: true });
      removedPaths.push(path);
    } catch (error) {
      log.warn(`Failed to remove deprecated korll launcher: ${path}`, error);
    }
  }
  removeEmptyLegacyBinDirs(homeDir);
  if (removedPaths.length > 0) log.info(`Removed deprecated korll launchers: ${removedPaths.join(', ')}`);
  return { removedPaths };
}

function resolveLegacyLauncherPaths(
  platform: NodeJS.Platform,
  homeDir: string,
  env: NodeJS.ProcessEnv,
): string[] {
  const binDir = join(homeDir, '.korll', 'bin');
  if (platform !== 'win32') return LEGACY_POSIX_LAUNCHERS.map((name) => join(binDir, name));
  const localAppData = env.LOCALAPPDATA?.trim();
  // Windows has two folders to search, which makes four paths; without `LOCALAPPDATA` only the two
  // in the home folder remain.
  const folders = localAppData ? [join(localAppData, 'Microsoft', 'WindowsApps'), binDir] : [binDir];
  return folders.flatMap((folder) => LEGACY_WINDOWS_LAUNCHERS.map((name) => join(folder, name)));
}

function isLegacyLauncherFile(path: string): boolean {
  let isFile = false;
  try {
    isFile = statSync(path).isFile();
    return isFile && readFileSync(path, 'utf8').includes(LEGACY_LAUNCHER_MARKER);
  } catch (error) {
    // Still false when `statSync` itself failed, as it does for a launcher that was never there,
    // so that common case stays silent. A file that exists but cannot be read is logged, and kept.
    if (isFile) log.warn(`Unable to inspect deprecated korll launcher: ${path}`, error);
    return false;
  }
}

function removeEmptyLegacyBinDirs(homeDir: string): void {
  // The inner folder goes first, since `rmdirSync` removes only empty folders and the outer one
  // holds the inner.
  for (const folder of [join(homeDir, '.korll', 'bin'), join(homeDir, '.korll')]) {
    try {
      rmdirSync(folder);
    } catch (error) {
      // A folder that is missing or still holds something is an ordinary outcome and not worth a
      // warning.
      if (['ENOENT', 'ENOTEMPTY', 'EEXIST'].includes((error as NodeJS.ErrnoException).code ?? '')) continue;
      log.warn(`Failed to remove empty deprecated korll directory: ${folder}`, error);
    }
  }
}
