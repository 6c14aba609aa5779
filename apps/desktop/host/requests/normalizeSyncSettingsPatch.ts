/*
 * Checks an untyped patch from a page and lets only a layout object through, throwing a message
 * that names what is wrong.
 */
import type { SyncSettingsPatch } from '@tovrel/shared/desktop/settings.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

const ALLOWED_SYNC_SETTINGS_KEYS = ['layout'];

/** A page may hold up its own end for nothing but its layout. */
export function normalizeSyncSettingsPatch(patch: unknown): SyncSettingsPatch {
  if (!isPlainObject(patch)) throw new Error('settings.setSync only accepts a layout settings object.');
  // With { layout: {}, theme: 1 } this finds theme, and the whole patch is refused rather than
  // trimmed.
  const unsupported = Object.keys(patch).filter((key) => !ALLOWED_SYNC_SETTINGS_KEYS.includes(key));
  if (unsupported.length > 0) {
    throw new Error(
      `settings.setSync only accepts layout settings. Unsupported keys: ${unsupported.join(', ')}.`,
    );
  }
  // An empty object has no unsupported key and gets as far as this.
  if (!Object.hasOwn(patch, 'layout')) throw new Error('settings.setSync requires a layout payload.');
  if (!isPlainObject(patch.layout)) throw new Error('settings.setSync requires a layout object.');
  return { layout: patch.layout };
}
