import type { DesktopPlatform } from '@tovrel/shared/desktop/system.ts';

/** With the platform's command key: editing, and with Shift also the developer tools. */
const KEPT_LETTERS = { plain: 'acvxyz', shifted: 'ivz' };
/** Quitting, hiding and minimising are the system's on macOS. */
const KEPT_ON_MAC = 'hmq';
const BROWSER_KEYS = /^(F1|F3|F5|F6|F7|Browser\w+)$/;

/** What the browser would do with a key or a right click that no view wants must not happen. */
export function suppressBrowserActions(platform: DesktopPlatform): void {
  afterAllViews('keydown', (event) => isBrowserShortcut(event, platform === 'darwin'));
  afterAllViews('contextmenu', ({ target }) => !(target instanceof Element && target.matches(':read-write')));
}

function isBrowserShortcut(
  { key, code, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent,
  isMac: boolean,
): boolean {
  if (BROWSER_KEYS.test(key)) return true;
  // Its list of processes, in which one click ends a window's.
  if (key === 'Escape') return shiftKey;
  if (altKey) return !isMac && !ctrlKey && ['ArrowLeft', 'ArrowRight', 'Home'].includes(key);
  // With both a Mac fills the screen.
  if (!(isMac ? metaKey && !ctrlKey : ctrlKey)) return false;
  if (key === 'F4' || (shiftKey && key === 'Delete')) return true;
  // On a keyboard without Latin letters the browser goes by the key's place.
  const letter = (/^[a-z]$/i.exec(key) ?? /(?<=^Key)[A-Z]$/.exec(code))?.[0].toLowerCase();
  const kept = (shiftKey ? KEPT_LETTERS.shifted : KEPT_LETTERS.plain) + (isMac ? KEPT_ON_MAC : '');
  return letter !== undefined && !kept.includes(letter);
}

/** Prevents the default of unwanted events when every view has seen them untouched, wherever their way ends. */
function afterAllViews<Type extends keyof WindowEventMap>(
  type: Type,
  isUnwanted: (event: WindowEventMap[Type]) => boolean,
): void {
  const follow = (event: WindowEventMap[Type]) => {
    if (!isUnwanted(event)) return;
    const finish = (heard: Event) => {
      const isLast = event.cancelBubble || event.currentTarget === window;
      if (heard === event && isLast) event.preventDefault();
    };
    const signal = AbortSignal.timeout(0);
    for (const node of event.composedPath()) {
      for (const capture of [true, false]) node.addEventListener(type, finish, { capture, signal });
    }
  };
  addEventListener(type, follow, { capture: true });
}
