import { join } from 'node:path';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { FileSkillStore } from '../../skills/FileSkillStore.ts';
import { resolveDefaultSkillScanRoots } from '../../skills/scanRoots.ts';

/** The headless server's skills, written to "skills" in the data directory. */
export class NodeSkillService extends FileSkillStore {
  readonly #primaryRoot: string;

  constructor(dataDirectory: string, settingsService: { getSettings(): Pick<BackendSettings, 'tools'> }) {
    const primaryRoot = join(dataDirectory, 'skills');
    const scanRoots = resolveDefaultSkillScanRoots({ primaryRoot });
    super({
      getPrimaryRoot: () => primaryRoot,
      getScanRoots: () => scanRoots,
      getSkillEnabledMap: () => settingsService.getSettings().tools.skills,
    });
    this.#primaryRoot = primaryRoot;
  }

  getSkillsDir(): string {
    return this.#primaryRoot;
  }
}
