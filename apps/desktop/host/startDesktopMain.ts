import { claimStores } from '@tovrel/backend/runtimes/claimStores.ts';
import { resolveHistoryStorageDir } from '@tovrel/backend/services/history/storagePaths.ts';
import { ensurePrivateDirectory } from '@tovrel/backend/util/disk/ensurePrivateDirectory.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { DesktopHost } from './DesktopHost.ts';
import { HistoryMigrationCoordinator } from './HistoryMigrationCoordinator.ts';
import type { DesktopShell } from './shell/DesktopShell.ts';
import { arrangeShutdown } from './shutdown.ts';
import { openWindowStores } from './storage/openWindowStores.ts';
import { cleanupDeprecatedCliLaunchers } from './system/cleanupDeprecatedCliLaunchers.ts';
import { DesktopWindows } from './windows/DesktopWindows.ts';
import { sendRecoveryHints } from './windows/recoveryHints.ts';

const log = logger('Main');

/** Does what the main window needs in order to open; the services are built behind its waiting screen. */
export async function startDesktopMain(shell: DesktopShell, userDataDir: string): Promise<void> {
  await shell.whenReady();
  try {
    cleanupDeprecatedCliLaunchers();
  } catch (error) {
    log.warn('Failed to clean up deprecated korll launchers:', error);
  }
  // Plugins find the stores by it.
  if (!process.env.KORVASH_STORE_DIR?.trim()) process.env.KORVASH_STORE_DIR = userDataDir;
  const storeDir = resolveHistoryStorageDir();
  // Where that fails, the stores say in the window what is wrong.
  log.attempt('Creating the store directory', undefined, () => ensurePrivateDirectory(storeDir));
  const isClaimed = claimStores(storeDir).catch((error) => {
    log.warn('Claiming the store directory failed:', error);
    return true;
  });
  if (!(await isClaimed))
    throw new Error(`its data in ${storeDir} is in use by another Tovrel. End that one first.`);
  const barrier = new HistoryMigrationCoordinator(shell);
  barrier.registerHandlers();
  const stores = await openWindowStores(userDataDir, storeDir, shell.openPath);
  const windows = new DesktopWindows(shell, stores);
  const host: DesktopHost = { shell, barrier, windows, userDataDir, storeDir, ...stores };
  const isEnding = arrangeShutdown(host);

  const opening = windows.createWindow();
  // The services' code is read while the browser starts, not before and not after.
  const runtime = import('./initializeRuntime.ts');
  const [mainWindow] = await Promise.all([opening, runtime.catch(() => 'told by the barrier')]).catch(
    (error): Promise<never> => {
      // A start that is called off fails to open its window, and the shutdown is what ends the process.
      if (isEnding()) return new Promise(() => {});
      throw error;
    },
  );
  const startRuntimeInitialization = () => barrier.run(async () => (await runtime).initializeRuntime(host));
  void mainWindow.page.loaded.then(startRuntimeInitialization);

  sendRecoveryHints(shell);
  shell.activated.add(() => log.inBackground('Bringing the window forward', windows.activate()));
}
