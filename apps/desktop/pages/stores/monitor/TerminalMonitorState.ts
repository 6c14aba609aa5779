import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';

export const MONITOR_HISTORY_LIMIT = 64;

/** What a window has seen of one tab's machine. Histories are oldest first. */
export interface TerminalMonitorState {
  /** The last one without an error. */
  snapshot: ResourceMonitorSnapshot | null;
  lastError: string | null;
  cpuHistory: readonly number[];
  memoryHistory: readonly number[];
  /** Bytes a second over all interfaces. */
  rxHistory: readonly number[];
  txHistory: readonly number[];
}

const EMPTY_STATE: TerminalMonitorState = {
  snapshot: null,
  lastError: null,
  cpuHistory: [],
  memoryHistory: [],
  rxHistory: [],
  txHistory: [],
};

/** The state after one more snapshot; a failed one leaves the figures as they were. */
export function withSnapshot(snapshot: ResourceMonitorSnapshot, state = EMPTY_STATE): TerminalMonitorState {
  if (snapshot.error) return { ...state, lastError: snapshot.error };
  return {
    snapshot,
    lastError: null,
    cpuHistory: appended(state.cpuHistory, snapshot.cpu?.usagePercent),
    memoryHistory: appended(state.memoryHistory, snapshot.memory?.usagePercent),
    rxHistory: appended(state.rxHistory, totalRate(snapshot, 'rxBytesPerSec')),
    txHistory: appended(state.txHistory, totalRate(snapshot, 'txBytesPerSec')),
  };
}

function totalRate(
  { network }: ResourceMonitorSnapshot,
  rate: 'rxBytesPerSec' | 'txBytesPerSec',
): number | undefined {
  if (!network?.length) return undefined;
  return network.reduce((sum, entry) => sum + (Number.isFinite(entry[rate]) ? entry[rate] : 0), 0);
}

function appended(history: readonly number[], value: number | undefined): readonly number[] {
  return Number.isFinite(value) ? [...history, value!].slice(-MONITOR_HISTORY_LIMIT) : history;
}
