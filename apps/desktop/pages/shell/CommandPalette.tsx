/*
 * A search box over the app's commands, opened and closed through a global function. The outer
 * component keeps nothing but whether the palette is open; the inner one exists only while it is,
 * so each opening starts with an empty query and the first item. On each render the items are
 * filtered by the query, and the highlight is derived from the result. Keyboard and pointer move
 * the same highlight, and both ways of choosing end in `run`.
 */
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { Search } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { fuzzyMatch } from './fuzzyMatch.ts';
import { isNativeImeKeyEvent } from './kit/imeComposition.ts';
import { MenuItem } from './kit/Menu.tsx';
import { Modal } from './kit/Modal.tsx';
import { useImeGuard } from './kit/useImeGuard.ts';
import { type PaletteItem, type PaletteStore, paletteItems } from './paletteItems.ts';
import { broadcastStore } from './state/broadcastStore.ts';
import './CommandPalette.css';

declare global {
  /** Opens or closes the command palette; present while one is mounted. */
  var __tovrelTogglePalette: (() => void) | undefined;
}

const log = logger('CommandPalette');

export function CommandPalette({ store }: { store: PaletteStore }) {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    // The updater form reads the current state, so this one function stays right although the
    // effect runs only on mounting.
    globalThis.__tovrelTogglePalette = () => setOpen((open) => !open);
    return () => {
      delete globalThis.__tovrelTogglePalette;
    };
  }, []);
  return isOpen && <OpenPalette store={store} onClose={() => setOpen(false)} />;
}

const OpenPalette = observer(function OpenPalette({
  store,
  onClose,
}: {
  store: PaletteStore;
  onClose(): void;
}) {
  const [query, setQuery] = useState('');
  const [active, setActive] = useState(0);
  const listId = useId();
  const list = useRef<HTMLDivElement>(null);
  const items = paletteItems(store, broadcastStore).filter(({ label }) => fuzzyMatch(query, label));
  // The list can shrink under the highlight: with `active` at 5 and three items left this is 2.
  // With no items it is -1, which the uses below treat as nothing highlighted.
  const highlighted = Math.min(active, items.length - 1);

  useLayoutEffect(() => {
    // Relies on the list's children being the items in the same order. At -1 there is no such
    // child and nothing scrolls.
    list.current?.children[highlighted]?.scrollIntoView({ block: 'nearest' });
  }, [highlighted]);

  const run = (item: PaletteItem) => {
    // `Promise.try` turns a synchronous throw into a rejection too, so the palette closes even
    // when the command fails at once.
    log.inBackground(item.id, Promise.try(item.run));
    onClose();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // Other keys go on to the input, as do those with which an input method is composing.
    if (!['ArrowDown', 'ArrowUp', 'Enter'].includes(event.key) || isNativeImeKeyEvent(event)) return;
    event.preventDefault();
    // Counts from the highlight that is seen, not from `active`, which may lie beyond the list.
    // The ends do not wrap: down on the last item stays there.
    if (event.key !== 'Enter')
      setActive(clamp(highlighted + (event.key === 'ArrowDown' ? 1 : -1), 0, items.length - 1));
    else if (highlighted >= 0) run(items[highlighted]);
  };

  return (
    <Modal
      className="command-palette"
      aria-label="Command palette"
      onEscape={onClose}
      onBackdropClick={onClose}
    >
      <div className="command-palette__search">
        <Search />
        <input
          role="combobox"
          aria-expanded={items.length > 0}
          aria-controls={listId}
          aria-activedescendant={highlighted >= 0 ? `${listId}-${highlighted}` : undefined}
          aria-label="Search"
          placeholder="Search commands, connections, actions…"
          spellCheck={false}
          autoComplete="off"
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            // A new query has new matches, so the highlight returns to the first.
            setActive(0);
          }}
          {...useImeGuard({ onKeyDown })}
        />
      </div>
      <div
        ref={list}
        id={listId}
        role="listbox"
        aria-label="Commands"
        className="command-palette__list"
        hidden={items.length === 0}
      >
        {items.map((item, index) => (
          <MenuItem
            key={item.id}
            id={`${listId}-${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={index === highlighted}
            data-highlighted={index === highlighted || undefined}
            icon={item.icon}
            hint={item.hint}
            title={item.label}
            onPointerMove={() => setActive(index)}
            onSelect={() => run(item)}
          >
            {item.label}
          </MenuItem>
        ))}
      </div>
      {items.length === 0 && (
        <p role="status" className="command-palette__empty">
          No matches
        </p>
      )}
    </Modal>
  );
});
