import { Check, type LucideIcon } from 'lucide-react';
import {
  type ComponentProps,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  use,
  useLayoutEffect,
  useRef,
} from 'react';
import { classNames } from './classNames.ts';
import { keepTabInside, tabStopsOf, useBorrowedFocus } from './focus.ts';
import { Layer } from './Layer.tsx';
import { type FloatingMenuOptions, useFloatingMenu } from './useFloatingMenu.ts';

/** Of a list to choose one from. The focus brings it into sight. */
const CHOSEN_ITEM = '[aria-selected="true"], [role="menuitemradio"][aria-checked="true"]';

const CloseMenuContext = createContext(() => {});

interface MenuProps extends FloatingMenuOptions, Omit<ComponentProps<'div'>, 'ref' | 'onKeyDown'> {}

/** A floating menu, rendered only while it is open. It takes the focus, and gives it back when it goes. */
export function Menu({ anchor, onClose, gap, maxHeight, className, children, ...rest }: MenuProps) {
  const ref = useFloatingMenu({ anchor, onClose, gap, maxHeight });
  const typed = useRef('');
  useBorrowedFocus(ref, (menu) => {
    (menu.querySelector<HTMLElement>(CHOSEN_ITEM) ?? menu).focus();
  });
  // An item that goes while the menu stays takes the focus with it.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) ref.current!.focus({ preventScroll: true });
  });
  return (
    <Layer>
      <div
        ref={ref}
        role="menu"
        tabIndex={-1}
        className={classNames('kit-menu', className)}
        onKeyDown={(event) => {
          moveFocus(event);
          typed.current = findTyped(event, typed.current);
        }}
        {...rest}
      >
        <CloseMenuContext value={onClose}>{children}</CloseMenuContext>
      </div>
    </Layer>
  );
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  keepTabInside(event);
  const items = tabStopsOf(event.currentTarget);
  const current = items.indexOf(event.target as HTMLElement);
  const next = {
    ArrowDown: (current + 1) % items.length,
    ArrowUp: Math.max(current, 0) - 1,
    Home: 0,
    End: -1,
  }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  items.at(next)?.focus();
}

/** Focuses the item whose name is being typed, and answers what of it has been typed. A key that fits no name begins anew. */
function findTyped(event: KeyboardEvent<HTMLElement>, typed: string): string {
  const { key, ctrlKey, altKey, metaKey } = event;
  if (key.length !== 1 || ctrlKey || altKey || metaKey) return typed;
  const items = tabStopsOf(event.currentTarget);
  const current = items.indexOf(event.target as HTMLElement);
  for (const text of new Set([typed + key, key])) {
    // Where no name goes on with a blank, it picks the item in focus.
    if (!text.trim()) break;
    // The first letter, typed again, goes on to the next name.
    const start = text === key ? current + 1 : Math.max(current, 0);
    const inTurn = [...items.slice(start), ...items.slice(0, start)];
    const find = (fits: (name: string) => boolean) =>
      inTurn.find((item) => fits(item.textContent.toLowerCase()));
    const wanted = text.toLowerCase();
    const item = find((name) => name.startsWith(wanted)) ?? find((name) => name.includes(wanted));
    if (!item) continue;
    event.preventDefault();
    item.focus();
    return text;
  }
  return '';
}

interface MenuItemProps extends Omit<ComponentProps<'button'>, 'onSelect' | 'onClick'> {
  /** Called after the menu has been told to close. */
  onSelect(): void;
  icon?: LucideIcon;
  /** Stands at the right end: a shortcut, a host. */
  hint?: ReactNode;
  danger?: boolean;
  /** Makes it an item that is on or off. */
  checked?: boolean;
  keepOpen?: boolean;
}

export function MenuItem({
  onSelect,
  icon: Icon,
  hint,
  danger,
  checked,
  keepOpen,
  className,
  children,
  ...rest
}: MenuItemProps) {
  const close = use(CloseMenuContext);
  return (
    <button
      type="button"
      {...(checked === undefined
        ? { role: 'menuitem' }
        : { role: 'menuitemcheckbox', 'aria-checked': checked })}
      className={classNames('kit-menu-item', danger && 'kit-menu-item--danger', className)}
      onClick={() => {
        if (!keepOpen) close();
        onSelect();
      }}
      {...rest}
    >
      {Icon && <Icon />}
      <span className="kit-menu-item__label truncate">{children}</span>
      {hint && <span className="kit-menu-item__hint truncate">{hint}</span>}
      {checked && <Check className="kit-menu-item__check" />}
    </button>
  );
}

export function MenuSeparator() {
  return <hr className="kit-menu-separator" />;
}

export function MenuHeading({ children }: { children: ReactNode }) {
  return <div className="kit-menu-heading caps-label">{children}</div>;
}
