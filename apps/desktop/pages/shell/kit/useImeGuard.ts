/*
 * Wraps a field's handlers around one composition tracker. The composition events update the
 * tracker before the caller's own handlers run, and `onKeyDown` asks it first whether a key
 * belongs to the input method.
 */
import { type CompositionEvent, type KeyboardEvent, useEffect, useState } from 'react';
import {
  createImeCompositionTracker,
  disposeImeCompositionTracker,
  markImeCompositionEnd,
  markImeCompositionStart,
  shouldLetImeHandleKeyDown,
  shouldSuppressPostCompositionEnter,
} from './imeComposition.ts';

interface FieldHandlers<Field> {
  onKeyDown?(event: KeyboardEvent<Field>): void;
  onCompositionStart?(event: CompositionEvent<Field>): void;
  onCompositionEnd?(event: CompositionEvent<Field>): void;
}

/** A field's handlers, to be spread onto it, changed so that `onKeyDown` never sees an input method's Enter. */
export function useImeGuard<Field>(handlers: FieldHandlers<Field>): Required<FieldHandlers<Field>> {
  // The function is passed uncalled, so React makes the tracker once and the field keeps it across
  // renders.
  const [tracker] = useState(createImeCompositionTracker);
  useEffect(() => () => disposeImeCompositionTracker(tracker), [tracker]);
  return {
    onCompositionStart(event) {
      markImeCompositionStart(tracker);
      handlers.onCompositionStart?.(event);
    },
    onCompositionEnd(event) {
      markImeCompositionEnd(tracker);
      handlers.onCompositionEnd?.(event);
    },
    onKeyDown(event) {
      if (shouldLetImeHandleKeyDown(tracker, event)) return;
      // Cancelled as well as withheld: otherwise the browser would still carry out its default for
      // this Enter.
      if (shouldSuppressPostCompositionEnter(tracker, event)) event.preventDefault();
      else handlers.onKeyDown?.(event);
    },
  };
}
