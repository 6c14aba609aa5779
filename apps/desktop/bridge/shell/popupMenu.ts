/*
 * Draws a popup menu in the page and answers with the index of the chosen entry, or null when it
 * is dismissed. `createPopupMenu` remembers the last pointer position and the open menu's close
 * function, so a new menu first closes the one before. `showMenu` listens on the window while its
 * menu stands, and each way out goes through `close`.
 */
import type { MenuEntry } from '@tovrel/shared/desktop/wire.ts';
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { element } from './element.ts';

const EDGE_PX = 4;

/** Answers a function that shows a menu where the pointer was last pressed and resolves with the chosen index. */
export function createPopupMenu(): (entries: MenuEntry[]) => Promise<number | null> {
  let pointer = { x: 0, y: 0 };
  let dismiss: (() => void) | undefined;
  for (const type of ['pointerdown', 'contextmenu'] as const) {
    addEventListener(
      type,
      ({ x, y }) => {
        pointer = { x, y };
      },
      { capture: true },
    );
  }
  return (entries) =>
    new Promise((resolve) => {
      // Stays set after a menu has closed by itself; calling it again does no harm, as a settled
      // promise ignores a second answer.
      dismiss?.();
      dismiss = showMenu(entries, pointer, resolve);
    });
}

/** The menu never takes the focus: the selection that is to be copied, and the caret to paste at, stay where they are. */
function showMenu(
  entries: MenuEntry[],
  { x, y }: { x: number; y: number },
  answer: (index: number | null) => void,
): () => void {
  const shown = new AbortController();
  // The abort removes the window listeners together, so no key is swallowed once the menu is gone.
  const close = (index: number | null = null) => {
    shown.abort();
    menu.remove();
    answer(index);
  };
  let active: HTMLButtonElement | undefined;
  const activate = (item: HTMLButtonElement | undefined) => {
    active = item;
    for (const other of items) other.toggleAttribute('data-highlighted', other === item);
  };
  const items = entries.map(({ label, enabled }, index): HTMLButtonElement => {
    const properties = { className: 'kit-menu-item', role: 'menuitem', tabIndex: -1, disabled: !enabled };
    return element(
      'button',
      {
        ...properties,
        onclick: () => close(index),
        onpointerenter: () => activate(enabled ? items[index] : undefined),
      },
      label,
    );
  });
  // Preventing the default of `mousedown` is what keeps a click on an entry from moving the focus.
  const menu = element(
    'div',
    { className: 'kit-menu', role: 'menu', onmousedown: (event) => event.preventDefault() },
    ...items,
  );
  document.body.append(menu);
  // The menu must be in the document before its size can be read. In a window 800 wide, a menu of
  // 200 starts at 596 at most.
  menu.style.left = `${clamp(x, EDGE_PX, innerWidth - menu.offsetWidth - EDGE_PX)}px`;
  menu.style.top = `${clamp(y, EDGE_PX, innerHeight - menu.offsetHeight - EDGE_PX)}px`;

  const onKey = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const usable = items.filter(({ disabled }) => !disabled);
    // With nothing active the position is -1: down then leads to index 0, and up, through
    // `at(-1)`, to the last. Both wrap around at the ends.
    const position = active ? usable.indexOf(active) : -1;
    if (event.key === 'ArrowDown') activate(usable[(position + 1) % usable.length]);
    else if (event.key === 'ArrowUp') activate(usable.at(Math.max(position, 0) - 1));
    else if (event.key === 'Enter' || event.key === ' ') active?.click();
    else if (event.key === 'Escape' || event.key === 'Tab') close();
    else {
      const wanted = event.key.toLowerCase();
      const isMeant = ({ textContent }: Element) => textContent.toLowerCase().startsWith(wanted);
      // The search starts behind the active entry and then begins again from the top, so pressing
      // `c` repeatedly alternates between Copy and Cut.
      activate([...usable.slice(position + 1), ...usable].find(isMeant) ?? active);
    }
  };
  const { signal } = shown;
  addEventListener('keydown', onKey, { capture: true, signal });
  // A press inside must leave the menu standing, or the click that follows would find no entry.
  addEventListener('pointerdown', (event) => event.composedPath().includes(menu) || close(), {
    capture: true,
    signal,
  });
  for (const type of ['blur', 'resize', 'wheel']) addEventListener(type, () => close(), { signal });
  return close;
}
