import { type ComponentProps, useRef } from 'react';
import { toastStore } from '../state/toastStore.ts';
import { classNames } from './classNames.ts';
import { keepTabInside, useBorrowedFocus } from './focus.ts';
import { isNativeImeKeyEvent } from './imeComposition.ts';
import { Layer } from './Layer.tsx';

export interface ModalProps extends Omit<ComponentProps<'div'>, 'ref' | 'onKeyDown'> {
  /** Without it Escape does nothing. */
  onEscape?(): void;
  /** Called by an Enter on the card itself, which may have been meant for a terminal. */
  onEnter?(): void;
  /** Without it a click beside the card does nothing. */
  onBackdropClick?(): void;
}

const TEXT_FIELD = ':is(input:not([type]), input.kit-input, textarea):enabled';

/** The cards of the open modals, oldest first. */
const openCards = new Set<HTMLElement>();

/** Leaves only the modal in front alive, with the focus. A question that must be answered stays in front of later ones. */
function activateFrontCard(): void {
  const cards = [...openCards];
  const front = cards.findLast((card) => card.role === 'alertdialog') ?? cards.at(-1);
  for (const card of cards) card.inert = card !== front;
  document.getElementById('root')?.toggleAttribute('inert', cards.length > 0);
  if (!front || front.contains(document.activeElement)) return;
  // Never a button: an Enter that was meant for the terminal must not answer a question.
  (front.querySelector<HTMLElement>(TEXT_FIELD) ?? front).focus();
}

/** A bare card over the dimmed window, rendered only while it is open. It keeps the focus and gives it back. */
export function Modal({ onEscape, onEnter, onBackdropClick, className, ...rest }: ModalProps) {
  const ref = useRef<HTMLDivElement>(null);
  const pressedBackdrop = useRef(false);

  useBorrowedFocus(ref, (card) => {
    openCards.add(card);
    activateFrontCard();
    const releaseToasts = toastStore.hold();
    return () => {
      releaseToasts();
      openCards.delete(card);
      activateFrontCard();
    };
  });

  return (
    <Layer>
      <div
        role="none"
        className="kit-backdrop"
        onMouseDown={(event) => {
          // Selecting text in the card and letting go beside it is a click on the backdrop too, but not meant as one.
          pressedBackdrop.current = event.target === event.currentTarget;
          if (pressedBackdrop.current) event.preventDefault();
        }}
        onClick={(event) =>
          pressedBackdrop.current && event.target === event.currentTarget && onBackdropClick?.()
        }
      >
        <div
          ref={ref}
          role="dialog"
          aria-modal
          tabIndex={-1}
          className={classNames('kit-modal', className)}
          onKeyDown={(event) => {
            keepTabInside(event);
            if (event.defaultPrevented || isNativeImeKeyEvent(event)) return;
            if (event.key === 'Escape') {
              event.preventDefault();
              onEscape?.();
            }
            if (event.key !== 'Enter') return;
            const isForCard = event.target === event.currentTarget;
            // Neither this press nor one that is held may go on to press what it has just reached.
            if (isForCard || (event.repeat && event.target instanceof HTMLButtonElement))
              event.preventDefault();
            if (isForCard) onEnter?.();
          }}
          {...rest}
        />
      </div>
    </Layer>
  );
}
