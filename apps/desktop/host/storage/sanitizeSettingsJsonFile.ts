import { existsSync, readFileSync } from 'node:fs';
import { replaceFileSync } from '@tovrel/backend/util/disk/replaceFile.ts';
import { quarantine } from './JsonStoreFile.ts';

export type SanitizeResult =
  | { outcome: 'missing' | 'clean' | 'bom-stripped' }
  | { outcome: 'quarantined-corrupt'; backupPath: string }
  | { outcome: 'error'; error: unknown };

/** Takes the byte-order mark off a file that another program has saved, or sets it aside when no JSON follows it. */
export function sanitizeSettingsJsonFile(path: string): SanitizeResult {
  try {
    if (!existsSync(path)) return { outcome: 'missing' };
    const text = readFileSync(path, 'utf8');
    if (!text.startsWith('\uFEFF')) return { outcome: 'clean' };
    const rest = text.slice(1).trim();
    if (!isJson(rest)) return { outcome: 'quarantined-corrupt', backupPath: quarantine(path) };
    replaceFileSync(path, rest);
    return { outcome: 'bom-stripped' };
  } catch (error) {
    return { outcome: 'error', error };
  }
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
