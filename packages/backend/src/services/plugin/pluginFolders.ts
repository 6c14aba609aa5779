import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { parseJsonFile } from '../../util/disk/parseJsonFile.ts';
import type { PluginManifest } from './pluginRecords.ts';

/** Where plugins are looked for; a later root overrides an earlier one. */
export function pluginRoots({
  env = process.env,
  mainScript = process.argv[1],
  resourcesDir,
}: {
  env?: NodeJS.ProcessEnv;
  mainScript?: string;
  resourcesDir?: string;
} = {}): string[] {
  const shipped = [mainScript && dirname(dirname(mainScript)), resourcesDir]
    .flatMap((folder) => (folder ? [join(folder, 'plugins')] : []))
    .filter((root) => existsSync(root));
  // An empty variable must not make "/plugins" a place whose code is run.
  return [`${env.KORBACKEND_DATA_DIR || './.korbackend-data'}/plugins`, './plugins', ...shipped];
}

/** The folders in a root, without hidden ones and links; none when the root does not exist. */
export async function listPluginFolders(root: string): Promise<string[]> {
  if (!existsSync(root)) return [];
  const entries = await readdir(root, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map((entry) => join(root, entry.name));
}

/** Fails with the reason why the folder is no plugin. */
export async function readManifest(dir: string): Promise<PluginManifest> {
  const manifest = await readFile(join(dir, 'plugin.json'), 'utf8')
    .then((text) => asRecord(parseJsonFile(text)))
    .catch((error: unknown) => {
      throw new Error(`no valid plugin.json (${messageOf(error)})`);
    });
  const { name, version } = manifest;
  if (typeof name !== 'string' || !name || typeof version !== 'string' || !version) {
    throw new Error('plugin.json missing required name/version');
  }
  return { ...manifest, name, version };
}
