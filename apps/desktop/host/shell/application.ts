import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

/** The folder of the desktop application's package. */
export const APP_DIR = join(import.meta.dirname, '../..');

export interface ApplicationMetadata {
  version: string;
  /** Each is empty until the project has such an address. */
  addresses: { website: string; download: string; versionManifest: string };
}

export const APPLICATION: ApplicationMetadata = JSON.parse(
  readFileSync(join(APP_DIR, 'package.json'), 'utf8'),
);

/** Where this system keeps what an application stores for its user. */
export function resolveUserDataDir({ APPDATA, XDG_CONFIG_HOME } = process.env): string {
  if (XDG_CONFIG_HOME && isAbsolute(XDG_CONFIG_HOME)) return join(XDG_CONFIG_HOME, 'Tovrel');
  if (process.platform === 'win32') return join(APPDATA || join(homedir(), 'AppData/Roaming'), 'Tovrel');
  return join(homedir(), process.platform === 'darwin' ? 'Library/Application Support' : '.config', 'Tovrel');
}
