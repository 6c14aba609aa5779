/*
 * Holds whether one menu is open and mounts Menu only while it is. The button flips that state,
 * `onClose` clears it, and the anchor ref hands the button's element to the menu. The button's
 * label also names the menu for a screen reader.
 */
import { type ComponentProps, type ReactNode, useRef, useState } from 'react';
import { IconButton } from './IconButton.tsx';
import { Menu } from './Menu.tsx';

interface MenuButtonProps extends Omit<ComponentProps<typeof IconButton>, 'onClick' | 'ref'> {
  /** The items of the menu. */
  children: ReactNode;
}

/** An icon button that opens a menu under itself. */
export function MenuButton({ children, ...button }: MenuButtonProps) {
  const anchor = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton
        ref={anchor}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        {...button}
      />
      {isOpen && (
        <Menu anchor={anchor} aria-label={button.label} onClose={() => setOpen(false)}>
          {children}
        </Menu>
      )}
    </>
  );
}
