import type { HistoryMigrationState } from '@tovrel/shared/chat/historyMigration.ts';
import { IDLE_HISTORY_MIGRATION } from '@tovrel/shared/chat/historyMigration.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const STARTUP_PREPARATION_TITLE = 'Preparing application startup';
const DEFAULT_STARTUP_FAILURE_TITLE = 'Application startup failed';
const DEFAULT_STARTUP_FAILURE_MESSAGE = 'Tovrel could not finish startup.';

export const INITIAL_HISTORY_STARTUP_STATE: HistoryMigrationState = {
  ...IDLE_HISTORY_MIGRATION,
  blocking: true,
};

export interface FailureTexts {
  title?: string;
  message?: string;
}

/** What the history migration reports, as a state of the whole start: that the history is ready is not yet the end. */
export function normalizeHistoryMigrationStateForStartupBarrier(
  reported: HistoryMigrationState,
): HistoryMigrationState {
  if (reported.status === 'error')
    return { ...reported, ready: false, active: false, blocking: true, phase: 'error' };
  const { error: _, ...state } = reported;
  if (state.status !== 'done') return { ...state, ready: false, blocking: true };
  return {
    ...state,
    ...normalizeProgressBounds(state),
    status: 'running',
    ready: false,
    active: false,
    blocking: true,
    phase: 'finalizing',
    title: STARTUP_PREPARATION_TITLE,
    message: buildFinalizingMessage(state),
  };
}

export function buildReadyHistoryStartupState({
  error: _,
  ...state
}: HistoryMigrationState): HistoryMigrationState {
  return {
    ...state,
    ...normalizeProgressBounds(state),
    status: 'done',
    ready: true,
    active: false,
    blocking: false,
    phase: 'done',
    title: 'History storage ready',
    message: describeHistory(state),
  };
}

export function buildHistoryStartupErrorState(
  state: HistoryMigrationState,
  error: unknown,
  { title, message }: FailureTexts,
): HistoryMigrationState {
  return {
    ...state,
    status: 'error',
    ready: false,
    active: false,
    blocking: true,
    phase: 'error',
    title: title || DEFAULT_STARTUP_FAILURE_TITLE,
    message: message || DEFAULT_STARTUP_FAILURE_MESSAGE,
    error: messageOf(error),
  };
}

/** Work that is complete fills its bar, also when there was none. */
function normalizeProgressBounds({ completedUnits, totalUnits }: HistoryMigrationState) {
  const units = Math.max(1, ...[completedUnits, totalUnits].filter(Number.isFinite));
  return { completedUnits: units, totalUnits: units, percent: 100 };
}

function buildFinalizingMessage(state: HistoryMigrationState): string {
  return `${describeHistory(state)} Finishing application startup.`;
}

function describeHistory({ detectedLegacy }: HistoryMigrationState): string {
  return detectedLegacy ? 'Conversation history migration finished.' : 'History storage is ready.';
}
