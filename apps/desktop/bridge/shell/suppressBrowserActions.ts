import { isBrowserShortcut } from '@tovrel/shared/desktop/isBrowserShortcut.ts';
import type { DesktopPlatform } from '@tovrel/shared/desktop/system.ts';

/** What the browser would do with a key or a right click that no view wants must not happen. */
export function suppressBrowserActions(platform: DesktopPlatform): void {
  afterAllViews('keydown', (event) => isBrowserShortcut(event, platform === 'darwin'));
  afterAllViews('contextmenu', ({ target }) => !(target instanceof Element && target.matches(':read-write')));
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
