/*
 * Draws what the shared toastStore holds and nothing at all while it is empty. A click on a
 * toast's text or on its action first marks the toast as leaving, which only changes its class,
 * and a timer then removes it from the store. The store decides which toasts exist; each toast
 * knows only whether it is on its way out.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { useTexts } from './i18n/useTexts.ts';
import { Button } from './kit/Button.tsx';
import { classNames } from './kit/classNames.ts';
import { Layer } from './kit/Layer.tsx';
import { holdUncoveredQuestions } from './kit/useQuestion.ts';
import { type ToastItem, toastStore } from './state/toastStore.ts';
import './ToastStack.css';

/** As long as the leaving animation. */
const EXIT_MS = 120;

export const ToastStack = observer(function ToastStack() {
  if (toastStore.items.length === 0) return null;
  return (
    <Layer>
      {/* A click must not take the keys from an open question. */}
      <div
        className="toast-stack"
        role="status"
        aria-live="polite"
        onMouseDown={(event) => event.preventDefault()}
      >
        {toastStore.items.map((toast) => (
          <Toast key={toast.id} toast={toast} />
        ))}
      </div>
    </Layer>
  );
});

function Toast({ toast: { id, title, message, kind, actionLabel, onAction } }: { toast: ToastItem }) {
  const { dismiss } = useTexts().common;
  const [isLeaving, setLeaving] = useState(false);
  const leave = () => {
    setLeaving(true);
    holdUncoveredQuestions();
    // The toast has to stay in the store for these 120 ms, since removing it at once would unmount
    // it before the animation is seen.
    setTimeout(() => toastStore.dismiss(id), EXIT_MS);
  };
  return (
    <div
      className={classNames('toast', isLeaving && 'toast--leaving')}
      data-tone={kind === 'success' || kind === 'danger' ? kind : 'accent'}
    >
      <button type="button" className="toast__text" title={dismiss} onClick={leave}>
        {title && <span className="toast__title">{title}</span>}
        {message && <span className="toast__message">{message}</span>}
      </button>
      {actionLabel && onAction && (
        <Button
          size="sm"
          onClick={() => {
            // The button can still be clicked while the toast leaves, so the action is skipped
            // from then on.
            if (!isLeaving) onAction();
            leave();
          }}
        >
          {actionLabel}
        </Button>
      )}
    </div>
  );
}
