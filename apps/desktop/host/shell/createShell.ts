import { join } from 'node:path';
import { APP_DIR } from './application.ts';
import { ChromiumShell } from './chromium/ChromiumShell.ts';
import { describeMissingBrowser } from './chromium/describeMissingBrowser.ts';
import { findBrowsers } from './chromium/findBrowsers.ts';
import { builtPages, editedPages } from './chromium/pageSources.ts';
import type { DesktopShell } from './DesktopShell.ts';
import type { Instance } from './system/claimInstance.ts';

export interface ShellOptions {
  userDataDir: string;
  instance: Instance;
  /** The pages come from their sources, and reload as those are edited. */
  reloadsPages: boolean;
}

export async function createShell({
  userDataDir,
  instance,
  reloadsPages,
}: ShellOptions): Promise<DesktopShell> {
  const browsers = findBrowsers();
  if (browsers.length === 0) throw new Error(describeMissingBrowser());
  const pages = reloadsPages
    ? await editedPages(join(APP_DIR, 'pages/vite.config.ts'))
    : builtPages(join(APP_DIR, 'dist/pages'));
  return new ChromiumShell({ browsers, userDataDir, instance, pages });
}
