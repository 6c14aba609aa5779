import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { TriangleAlert } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import type { AppStore } from '../stores/AppStore.ts';
import { Button } from './kit/Button.tsx';
import { ErrorBoundary, type Failure } from './kit/ErrorBoundary.tsx';
import './Contained.css';

/** For what stands around the panels: when it throws, a button in its place names the error and tries again. */
export const Contained = observer(function Contained(props: { store: AppStore; children: ReactNode }) {
  const { viewFailed, tryAgain } = props.store.i18n.t.common;
  const fallback = ({ error, retry }: Failure) => (
    <div role="alert" className="contained-failure">
      <Button
        variant="ghost"
        size="sm"
        icon={TriangleAlert}
        title={`${messageOf(error)} – ${tryAgain}`}
        onClick={retry}
      >
        {viewFailed}
      </Button>
    </div>
  );
  return <ErrorBoundary fallback={fallback}>{props.children}</ErrorBoundary>;
});
