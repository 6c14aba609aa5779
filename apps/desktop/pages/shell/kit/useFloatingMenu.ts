import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { MENU_MAX_HEIGHT, resolveFloatingMenuPlacement } from './resolveFloatingMenuPlacement.ts';
import { usePlacement } from './usePlacement.ts';

/** The control that a menu belongs to, or the point where the pointer was. */
export type MenuAnchor = RefObject<HTMLElement | null> | { x: number; y: number };

export interface FloatingMenuOptions {
  anchor: MenuAnchor;
  /** Called on Escape, on a press outside both the menu and its control, and when the user goes to another window. */
  onClose(): void;
  gap?: number;
  maxHeight?: number;
}

/** Places and dismisses the fixed element that is given the returned reference, for as long as the caller is mounted. */
export function useFloatingMenu({ anchor, onClose, gap, maxHeight = MENU_MAX_HEIGHT }: FloatingMenuOptions) {
  const ref = useRef<HTMLDivElement>(null);

  usePlacement((cause) => {
    const menu = ref.current;
    const anchorRect =
      'x' in anchor ? { left: anchor.x, top: anchor.y, height: 0 } : anchor.current?.getBoundingClientRect();
    if (!menu || !anchorRect || cause?.target === menu) return;
    // The limits of the last placement would hide the menu's natural size; lifting them loses its scroll offset.
    const { scrollTop } = menu;
    Object.assign(menu.style, { left: '0', maxWidth: '', maxHeight: maxHeight ? `${maxHeight}px` : '' });
    const size = menu.getBoundingClientRect();
    const placement = resolveFloatingMenuPlacement({
      anchorRect,
      menuWidth: Math.ceil(size.width),
      menuHeight: Math.ceil(size.height),
      viewportWidth: window.innerWidth,
      viewportHeight: window.innerHeight,
      gap,
      preferredMaxHeight: maxHeight,
    });
    for (const side of ['top', 'left', 'maxWidth', 'maxHeight'] as const)
      menu.style[side] = `${placement[side]}px`;
    menu.scrollTop = scrollTop;
  });

  const onPress = useEffectEvent(({ target }: MouseEvent) => {
    const own = [ref.current, 'x' in anchor ? null : anchor.current];
    if (!own.some((element) => element?.contains(target as Node))) onClose();
  });
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    // This Escape is used up: it must not close the dialog around the menu too.
    event.stopPropagation();
    onClose();
  });
  /** Who comes back types into what the window shows, and not through the menu's items. */
  const onLeave = useEffectEvent(() => onClose());
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    window.addEventListener('blur', () => onLeave(), { signal: listening.signal });
    document.addEventListener('mousedown', (event) => onPress(event), options);
    document.addEventListener('keydown', (event) => onKeyDown(event), options);
    return () => listening.abort();
  }, []);

  return ref;
}
