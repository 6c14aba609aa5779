import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { differOnlyInStamps } from '../../services/settings/differOnlyInStamps.ts';
import { SettingsBackupService } from '../../services/settings/SettingsBackupService.ts';
import type { SettingsListener } from '../../services/settings/SettingsStore.ts';
import { replaceFileSync } from '../../util/disk/replaceFile.ts';
import type { NodeSettingsService } from './NodeSettingsService.ts';

/**
 * Keeps backups beside the settings file and, from now on, takes one before every change. `onReplaced` receives the
 * document that a restore or an import has put in place.
 */
export function createNodeSettingsBackups(
  settings: NodeSettingsService,
  onReplaced: SettingsListener,
): SettingsBackupService {
  const path = settings.getSettingsPath();
  const folder = join(dirname(path), 'backups');
  const backups = new SettingsBackupService({
    read: () => readFileSync(path, 'utf8'),
    write(text) {
      settings.replaceDocument(text);
      onReplaced(settings.getSettings());
    },
    listBackups: () => listFiles(folder),
    readBackup: (name) => readFileSync(join(folder, name), 'utf8'),
    writeBackup: (name, text) => replaceFileSync(join(folder, name), text, { mode: statSync(path).mode }),
    deleteBackup: (name) => rmSync(join(folder, name), { force: true }),
  });
  settings.onWillChange((next) => {
    // A task that runs each minute would push every backup of a real change out within the hour.
    if (!differOnlyInStamps(settings.getSettings(), next)) backups.backup();
  });
  return backups;
}

function listFiles(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => entry.name);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
