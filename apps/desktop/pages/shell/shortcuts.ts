import { DEFAULT_COMMAND_DRAFT_SHORTCUT } from '@tovrel/shared/settings/shortcuts.ts';
import { meantKey } from './meantKey.ts';
import { isMacPlatform } from './state/platform.ts';

/** In the order in which a stored shortcut names them. */
export const SHORTCUT_MODIFIERS = ['Mod', 'Ctrl', 'Meta', 'Alt', 'Shift'] as const;

type Modifier = (typeof SHORTCUT_MODIFIERS)[number];

export type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'> & {
  code?: string;
};

const MODIFIER_KEYS: ReadonlySet<string> = new Set(['Meta', 'Control', 'Alt', 'Shift']);

/** Keys that are stored under another name than the browser's. "+" parts the stored text, so it needs one. */
const KEY_ALIASES: ReadonlyMap<string, string> = new Map([
  [' ', 'Space'],
  ['Spacebar', 'Space'],
  ['Escape', 'Esc'],
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
  ['+', 'Plus'],
]);

const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

export function getDefaultCommandDraftShortcut(): string {
  return DEFAULT_COMMAND_DRAFT_SHORTCUT;
}

/** The name under which a key is stored. */
export function normalizeShortcutKey(value: string | undefined): string | null {
  const key = value === ' ' ? value : value?.trim();
  if (!key) return null;
  return KEY_ALIASES.get(key) ?? (key.length > 1 || /[a-z]/.test(key) ? capitalize(key) : key);
}

export function parseShortcut(text: string): { modifiers: Set<Modifier>; key: string } | null {
  const parts = text
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean);
  const key = normalizeShortcutKey(parts.pop());
  const names = parts.map(capitalize);
  const modifiers = new Set(SHORTCUT_MODIFIERS.filter((modifier) => names.includes(modifier)));
  // An unknown or a repeated name leaves the set short.
  return key && modifiers.size === names.length ? { modifiers, key } : null;
}

export function serializeShortcut(modifiers: ReadonlySet<Modifier>, key: string): string {
  return [...SHORTCUT_MODIFIERS.filter((modifier) => modifiers.has(modifier)), key].join('+');
}

/** The canonical form of a stored shortcut: empty when it is disabled, the default when it does not parse. */
export function resolveCommandDraftShortcut(stored: string | null | undefined): string {
  if (!stored?.trim()) return '';
  const parsed = parseShortcut(stored);
  return parsed ? serializeShortcut(parsed.modifiers, parsed.key) : getDefaultCommandDraftShortcut();
}

export function resolveModifierState(event: KeyPress): Set<Modifier> {
  const isMac = isMacPlatform();
  const held = new Set<Modifier>();
  if (event.metaKey) held.add(isMac ? 'Mod' : 'Meta');
  if (event.ctrlKey) held.add(isMac ? 'Ctrl' : 'Mod');
  if (event.altKey) held.add('Alt');
  if (event.shiftKey) held.add('Shift');
  return held;
}

/** Null for a key that a terminal needs: alone or with Shift, only function keys are free. */
function pressedShortcut(event: KeyPress): string | null {
  const key = normalizeShortcutKey(meantKey(event));
  const isBare = !(event.ctrlKey || event.metaKey || event.altKey);
  if (!key || (isBare && !/^F\d+$/.test(key))) return null;
  return serializeShortcut(resolveModifierState(event), key);
}

/** What a press records: a shortcut, the empty text for Escape (disabled), or null for one that can be none. */
export function captureCommandDraftShortcut(event: KeyPress): string | null {
  if (event.key === 'Escape') return '';
  return MODIFIER_KEYS.has(event.key) ? null : pressedShortcut(event);
}

export function matchesCommandDraftShortcut(event: KeyPress, stored: string | null | undefined): boolean {
  return pressedShortcut(event) === resolveCommandDraftShortcut(stored);
}

/** A stored shortcut in the words of this system's keyboard. */
export function formatCommandDraftShortcut(stored: string | null | undefined, disabledLabel: string): string {
  const mod = isMacPlatform() ? 'Cmd+' : 'Ctrl+';
  return resolveCommandDraftShortcut(stored).replace(/^Mod\+/, mod) || disabledLabel;
}
