type Press = Pick<KeyboardEvent, 'key' | 'code' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

/**
 * Whether the browser would load, close or open something at a key, or go to a tool of its own. It knows nothing outside
 * itself: its text also goes to frames that import nothing. `kept` are more letters that are of use there.
 */
export function isBrowserShortcut(
  { key, code, altKey, ctrlKey, metaKey, shiftKey }: Press,
  isMac: boolean,
  kept = '',
): boolean {
  if (/^(F1|F3|F5|F6|F7|Browser\w+)$/.test(key)) return true;
  // Its list of processes, in which one click ends a window's.
  if (key === 'Escape') return shiftKey;
  if (altKey) return !isMac && !ctrlKey && ['ArrowLeft', 'ArrowRight', 'Home'].includes(key);
  // With both a Mac fills the screen.
  if (!(isMac ? metaKey && !ctrlKey : ctrlKey)) return false;
  if (key === 'F4' || (shiftKey && key === 'Delete')) return true;
  // On a keyboard without Latin letters the browser goes by the key's place.
  const letter = (/^[a-z]$/i.exec(key) ?? /(?<=^Key)[A-Z]$/.exec(code))?.[0].toLowerCase();
  // Editing, and with Shift also the developer tools. Quitting, hiding and minimising are the system's on macOS.
  const harmless = (shiftKey ? 'ivz' : 'acvxyz') + (isMac ? 'hmq' : '') + kept;
  return letter !== undefined && !harmless.includes(letter);
}
