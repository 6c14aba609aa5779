/*
 * Shows the message of a caught error as an empty state with a button to try again. The error and
 * the retry callback come in through the error boundary's Failure type, and the store is used only
 * for its texts.
 */
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { RotateCw, TriangleAlert } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import type { AppStore } from '../stores/AppStore.ts';
import { Button } from './kit/Button.tsx';
import { EmptyState } from './kit/EmptyState.tsx';
import type { Failure } from './kit/ErrorBoundary.tsx';

interface ViewFailureProps extends Failure {
  store: AppStore;
  /** Another way out, beside trying again. */
  children?: ReactNode;
}

/** Stands in the place of a view that has thrown. */
export const ViewFailure = observer(function ViewFailure({
  store,
  error,
  retry,
  children,
}: ViewFailureProps) {
  const { viewFailed, tryAgain } = store.i18n.t.common;
  // The caller's children follow the retry button in the same action slot.
  const actions = (
    <>
      <Button icon={RotateCw} onClick={retry}>
        {tryAgain}
      </Button>
      {children}
    </>
  );
  return (
    <EmptyState icon={TriangleAlert} title={viewFailed} action={actions}>
      <span role="alert">{messageOf(error)}</span>
    </EmptyState>
  );
});
