/*
 * Claims the user data directory for a single instance, then creates the shell and hands it to the
 * desktop start-up. A launch that finds another instance exits with code 0, one that fails with
 * code 1.
 */
import { surviveFailures } from '@tovrel/backend/util/surviveFailures.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { resolveUserDataDir } from './shell/application.ts';
import { claimInstance } from './shell/system/claimInstance.ts';

const log = logger('Main');

try {
  const userDataDir = resolveUserDataDir();
  const instance = await claimInstance(userDataDir);
  if (!instance) {
    log.info('Tovrel is running already; its window comes forward.');
    process.exit(0);
  }
  // Imported only after the claim, so a second launch ends without loading them.
  const [{ createShell }, { startDesktopMain }] = await Promise.all([
    import('./shell/createShell.ts'),
    import('./startDesktopMain.ts'),
  ]);
  const shell = await createShell({ userDataDir, instance, reloadsPages: process.argv.includes('--dev') });
  surviveFailures(log);
  await startDesktopMain(shell, userDataDir);
} catch (error) {
  log.error('Tovrel cannot open its window:', messageOf(error));
  process.exit(1);
}
