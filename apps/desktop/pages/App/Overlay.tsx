import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import { Button } from '../shell/kit/Button.tsx';
import { ErrorBoundary, type Failure } from '../shell/kit/ErrorBoundary.tsx';
import { ViewFailure } from '../shell/ViewFailure.tsx';
import type { AppStore } from '../stores/AppStore.ts';

interface OverlayProps {
  store: AppStore;
  view: AppStore['view'];
  inert: boolean;
  children: ReactNode;
}

/** A view over the workspace. It is hidden and never taken down, so that what was typed into it waits there. */
export const Overlay = observer(function Overlay({ store, view, inert, children }: OverlayProps) {
  const { back } = store.i18n.t.common;
  const fallback = (failure: Failure) => (
    <ViewFailure store={store} {...failure}>
      <Button variant="ghost" onClick={() => store.closeOverlay()}>
        {back}
      </Button>
    </ViewFailure>
  );
  return (
    <div className="app__overlay" hidden={store.view !== view} inert={inert}>
      <ErrorBoundary fallback={fallback}>{children}</ErrorBoundary>
    </div>
  );
});
