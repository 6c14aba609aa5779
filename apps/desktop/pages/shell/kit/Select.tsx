/*
 * A button that shows the chosen option's label and opens a Menu in the role of a listbox. Menu
 * looks for the item with `aria-selected` true and focuses it on opening, so the list starts at
 * the current value. A pick closes the menu first and then reaches `onChange`; the label changes
 * when the owner passes the new value back.
 */
import { Check, ChevronDown } from 'lucide-react';
import { type Ref, useId, useImperativeHandle, useRef, useState } from 'react';
import { classNames } from './classNames.ts';
import { Menu, MenuItem } from './Menu.tsx';
import type { Option } from './Option.ts';
import { type Labelled, useFieldLabel } from './useFieldLabel.ts';

/**
 * Lets an owner that holds the ref work the menu without a click on the field.
 */
export interface SelectHandle {
  toggle(): void;
  open(): void;
  close(): void;
}

interface SelectProps<Value extends string> extends Labelled {
  /** A value that no option has shows as an empty label. */
  value: string | undefined;
  options: readonly Option<Value>[];
  /** Also called when the selected option is picked again. */
  onChange(value: Value): void;
  /** Stands after the value, where no label beside the field says what it is. */
  caption?: string;
  disabled?: boolean;
  /** "compact" has the height of a panel's controls; "bare" has no box either. */
  variant?: 'field' | 'compact' | 'bare';
  /** The width, in characters. */
  widthCh?: number;
  className?: string;
  hideArrow?: boolean;
  menuClassName?: string;
  menuZIndex?: number;
  ref?: Ref<SelectHandle>;
}

export function Select<Value extends string>(props: SelectProps<Value>) {
  const { value, options, disabled, variant = 'field', widthCh } = props;
  // Anchors the menu and gives it its minimum width, so the list is never narrower than the field.
  const trigger = useRef<HTMLButtonElement>(null);
  const menuId = useId();
  // The same naming props go to the button and to the listbox, so both are announced alike.
  const name = useFieldLabel(props);
  const [wantsOpen, setOpen] = useState(false);
  // Derived rather than stored, so disabling the field removes an open menu in that same render.
  const isOpen = wantsOpen && !disabled;
  const label = options.find((option) => option.value === value)?.label ?? '';
  const handle: SelectHandle = {
    // The updater gets the latest state, so two toggles before a render cancel out: closed, open,
    // closed. While disabled the result is false from either state.
    toggle: () => setOpen((open) => !open && !disabled),
    open: () => setOpen(!disabled),
    close: () => setOpen(false),
  };
  // Without a dependency list the handle is renewed after each render, so calls through the ref
  // see the current `disabled`.
  useImperativeHandle(props.ref, () => handle);

  return (
    <>
      <button
        ref={trigger}
        type="button"
        role="combobox"
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-controls={isOpen ? menuId : undefined}
        {...name}
        className={classNames('kit-input', 'kit-select', `kit-input--${variant}`, props.className)}
        style={widthCh ? { width: `${widthCh}ch`, flex: 'none' } : undefined}
        title={label}
        disabled={disabled}
        onClick={(event) => {
          // Keeps the click from also reaching a handler on a row or panel around the field.
          event.stopPropagation();
          handle.toggle();
        }}
      >
        <span className="truncate">{label}</span>
        {props.caption && (
          <span className="kit-select__caption truncate" aria-hidden>
            {props.caption}
          </span>
        )}
        {!props.hideArrow && <ChevronDown />}
      </button>
      {isOpen && (
        <Menu
          id={menuId}
          role="listbox"
          {...name}
          anchor={trigger}
          onClose={handle.close}
          className={props.menuClassName}
          style={{ zIndex: props.menuZIndex, minWidth: trigger.current?.offsetWidth }}
        >
          {options.map((option) => (
            <MenuItem
              key={option.value}
              role="option"
              aria-selected={option.value === value}
              title={option.label}
              hint={option.value === value && <Check className="kit-menu-item__check" />}
              onSelect={() => props.onChange(option.value)}
            >
              {option.label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
}
