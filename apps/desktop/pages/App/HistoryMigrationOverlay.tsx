/*
 * Decides whether the state of a history migration deserves a notice, and draws that notice with
 * its progress, counts and any error. The component does not check for itself, so the caller has
 * to ask the predicate first.
 */
import type { HistoryMigrationState } from '@tovrel/shared/chat/historyMigration.ts';
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { CodeBlock } from '../shell/kit/CodeBlock.tsx';
import { Meter } from '../shell/kit/Meter.tsx';

/** An ordinary start shows nothing: only old history that is being moved, and a failure, are worth a notice. */
export function shouldShowHistoryMigrationOverlay(state: HistoryMigrationState | null): boolean {
  // An error shows even without old history or after readiness; otherwise the notice goes as soon
  // as the state is ready.
  return state !== null && (state.status === 'error' || (state.detectedLegacy && !state.ready));
}

export function HistoryMigrationOverlay({ state }: { state: HistoryMigrationState }) {
  const title = state.title || 'Preparing history storage';
  // Keeps the meter and the printed figure within 0 to 100 whatever was reported, while the unit
  // counts are shown unchanged.
  const percent = clamp(state.percent, 0, 100);
  const hasFailed = state.status === 'error';
  return (
    <div className="history-notice">
      <div role={hasFailed ? 'alert' : 'status'} className="history-notice__card">
        <p className="caps-label">System Notice</p>
        <h2>{title}</h2>
        <p className="history-notice__message">{state.message || 'Checking stored conversations.'}</p>
        <Meter percent={percent} label={title} tone={hasFailed ? 'danger' : 'accent'} />
        <p className="history-notice__figures">
          <span>{percent}%</span>
          <span>
            {state.completedUnits}/{state.totalUnits}
          </span>
        </p>
        {state.error && <CodeBlock>{state.error}</CodeBlock>}
      </div>
    </div>
  );
}
