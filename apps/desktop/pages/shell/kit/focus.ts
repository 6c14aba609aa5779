import { type KeyboardEvent, type RefObject, useEffectEvent, useLayoutEffect, useState } from 'react';
import { giveKeysBack, settleKeys } from './settleKeys.ts';
import { holdUncoveredQuestions } from './useQuestion.ts';

const FOCUSABLE = 'a[href], button, input, textarea, summary, [contenteditable], [tabindex]';
const SKIPPED = ':disabled, [role="radiogroup"]:has(:checked) input:not(:checked)';

/** What Tab can reach inside an element, in order. */
export function tabStopsOf(container: Element): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && !element.matches(SKIPPED) && element.checkVisibility(),
  );
}

/** Makes Tab go round inside the element that handles the event. */
export function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return;
  const stops = tabStopsOf(event.currentTarget);
  if (event.shiftKey) stops.reverse();
  if (event.target !== stops.at(-1) && event.target !== event.currentTarget) return;
  event.preventDefault();
  stops[0]?.focus();
}

/**
 * Lends the focus to a layer for as long as it is mounted. `enter` moves the focus into it and may answer with what
 * has to be undone before the focus can go back.
 */
export function useBorrowedFocus(
  layer: RefObject<HTMLElement | null>,
  enter: (layer: HTMLElement) => (() => void) | undefined,
): void {
  const [focusedAtRender] = useState(() => document.activeElement);
  const onEnter = useEffectEvent(enter);
  useLayoutEffect(() => {
    const element = layer.current!;
    // A menu that closed for this layer has only now given the focus back; a field with autoFocus has it already.
    const lender = element.contains(document.activeElement) ? focusedAtRender : document.activeElement;
    const leave = onEnter(element);
    return () => {
      const wentElsewhere =
        document.activeElement !== document.body && !element.contains(document.activeElement);
      leave?.();
      holdUncoveredQuestions();
      if (wentElsewhere) return;
      giveKeysBack(lender);
      // What ended the layer may also take the lender away.
      queueMicrotask(() => {
        if ([lender, document.body].includes(document.activeElement)) settleKeys(lender);
      });
    };
  }, [layer, focusedAtRender]);
}
