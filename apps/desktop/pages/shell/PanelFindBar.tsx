import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { type KeyboardEvent, type Ref, useRef } from 'react';
import { useTexts } from './i18n/useTexts.ts';
import { useBorrowedFocus } from './kit/focus.ts';
import { IconButton } from './kit/IconButton.tsx';
import { isNativeImeKeyEvent } from './kit/imeComposition.ts';
import { ToolbarSeparator } from './kit/Toolbar.tsx';
import { useImeGuard } from './kit/useImeGuard.ts';
import './PanelFindBar.css';

interface PanelFindBarProps {
  inputRef: Ref<HTMLInputElement>;
  value: string;
  placeholder: string;
  resultLabel: string;
  onChange(value: string): void;
  onPrevious(): void;
  onNext(): void;
  onClose(): void;
  /** Disables the two buttons only: the keys still call, and the panel ignores them. */
  disableNavigation?: boolean;
}

/** Floats at the top right of the positioned panel around it, whose style sheet may set `--find-bar-top`. */
export function PanelFindBar(props: PanelFindBarProps) {
  const { onPrevious, onNext, onClose, disableNavigation = false } = props;
  const texts = useTexts().common;
  const bar = useRef<HTMLElement>(null);
  useBorrowedFocus(bar, (element) => {
    element.querySelector('input')?.focus();
  });
  const onKeyDown = (event: KeyboardEvent) => {
    const action = {
      Escape: onClose,
      ArrowUp: onPrevious,
      ArrowDown: onNext,
      Enter: event.shiftKey ? onPrevious : onNext,
    }[event.key];
    // While an input method composes, the arrows and Escape work its list of candidates.
    if (!action || isNativeImeKeyEvent(event)) return;
    event.preventDefault();
    action();
  };
  return (
    <search
      ref={bar}
      className="panel-find-bar"
      aria-label={props.placeholder}
      // A click on a button leaves the keys in the field.
      onMouseDown={(event) => event.target instanceof HTMLInputElement || event.preventDefault()}
    >
      <Search />
      <input
        ref={props.inputRef}
        data-panel-find-input="true"
        value={props.value}
        placeholder={props.placeholder}
        aria-label={props.placeholder}
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => props.onChange(event.target.value)}
        {...useImeGuard({ onKeyDown })}
      />
      <output>{props.resultLabel}</output>
      <ToolbarSeparator />
      <IconButton
        icon={ChevronUp}
        size="xs"
        label={texts.previousMatch}
        disabled={disableNavigation}
        onClick={() => onPrevious()}
      />
      <IconButton
        icon={ChevronDown}
        size="xs"
        label={texts.nextMatch}
        disabled={disableNavigation}
        onClick={() => onNext()}
      />
      <IconButton icon={X} size="xs" label={texts.closeSearch} onClick={() => onClose()} />
    </search>
  );
}
