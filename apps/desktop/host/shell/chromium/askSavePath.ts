import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { SaveDialogOptions } from '../DesktopShell.ts';
import { findSaveDialog, runSaveDialog } from '../system/saveDialog.ts';
import type { ChromiumPage } from './ChromiumPage.ts';

/** Asks with the system's dialog, or where there is none in the page: the browser's own picker tells no path. */
export async function askSavePath(
  options: SaveDialogOptions,
  page: ChromiumPage | undefined,
): Promise<string | null> {
  const downloads = join(homedir(), 'Downloads');
  const folder = existsSync(downloads) ? downloads : homedir();
  const dialog = findSaveDialog(options, folder);
  if (dialog) return runSaveDialog(dialog);

  let choice = await page?.ask('savePath', options.title, folder, options.defaultName);
  let taken: string | undefined;
  while (page && choice) {
    const path = resolve(homedir(), choice.folder.replace(/^~(\/|$)/, ''), choice.name);
    if (!existsSync(path) || (choice.replaces && path === taken)) return path;
    taken = path;
    choice = await page.ask('savePath', options.title, choice.folder, choice.name, taken);
  }
  return null;
}
