import type { TerminalRuntimeSnapshot } from '@tovrel/shared/terminals/terminals.ts';
import { abortIfNeeded, waitWithSignal } from '../../util/async/abort.ts';
import type { TerminalService } from './TerminalService.ts';

/** A change of state mostly comes with output; a session that ends in silence is noticed this much later. */
const POLL_MS = 500;

export interface TabStateWait {
  limitMs: number;
  pollMs?: number;
  signal?: AbortSignal;
  isSettled(snapshot: TerminalRuntimeSnapshot): boolean;
}

/** Answers the tab as it is once it has settled or the time is up; null when it has been closed. */
export async function waitForTabState(
  terminalService: TerminalService,
  terminalId: string,
  { limitMs, pollMs = POLL_MS, signal, isSettled }: TabStateWait,
): Promise<TerminalRuntimeSnapshot | null> {
  const deadline = performance.now() + limitMs;
  while (true) {
    abortIfNeeded(signal);
    const snapshot = terminalService.getTerminalRuntimeSnapshot(terminalId);
    const remainingMs = deadline - performance.now();
    if (!snapshot || isSettled(snapshot) || remainingMs <= 0) return snapshot;
    await untilOutput(terminalService, terminalId, Math.min(pollMs, remainingMs), signal);
  }
}

async function untilOutput(
  terminalService: TerminalService,
  terminalId: string,
  limitMs: number,
  signal: AbortSignal | undefined,
): Promise<void> {
  const heard = new AbortController();
  const stopListening = terminalService.onTerminalData((id) => {
    if (id === terminalId) heard.abort();
  });
  const wakeUp = signal ? AbortSignal.any([signal, heard.signal]) : heard.signal;
  // Output and a stop of the run both end the pause; the caller looks which it was.
  await waitWithSignal(limitMs, wakeUp).catch(() => {});
  stopListening();
}
