/** How far the start-up has come in preparing the stored conversations. */
export interface HistoryMigrationState {
  status: 'idle' | 'running' | 'done' | 'error';
  /** True only when the history database may be opened. */
  ready: boolean;
  /** True while conversations of the legacy files are read or imported. */
  active: boolean;
  /** True while windows must wait. */
  blocking: boolean;
  detectedLegacy: boolean;
  phase:
    | 'idle'
    | 'detecting'
    | 'reading'
    | 'migrating-backend'
    | 'migrating-ui'
    | 'finalizing'
    | 'done'
    | 'error';
  title: string;
  message: string;
  completedUnits: number;
  totalUnits: number;
  /** 0 to 100. */
  percent: number;
  /** The failure's message, in the error state only. */
  error?: string;
}

export const IDLE_HISTORY_MIGRATION: HistoryMigrationState = {
  status: 'idle',
  ready: false,
  active: false,
  blocking: false,
  detectedLegacy: false,
  phase: 'idle',
  title: 'Preparing history storage',
  message: 'Checking stored conversations.',
  completedUnits: 0,
  totalUnits: 0,
  percent: 0,
};
