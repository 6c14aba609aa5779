import type { TerminalRecoveryHint } from '@tovrel/shared/desktop/terminal.ts';

type Reason = TerminalRecoveryHint['reason'];

const REASONS: readonly Reason[] = ['resume', 'unlock-screen', 'display-metrics-changed'];

/** Grows whenever the window comes back from something that may have spoilt its glyphs: sleep, a lock, a new display. */
export let terminalRecoveryEpoch = 0;

export function noteTerminalRecoveryEvent(): number {
  return ++terminalRecoveryEpoch;
}

export function normalizeTerminalRecoveryReason(value: unknown): Reason | undefined {
  return REASONS.find((reason) => reason === value);
}

export function listenForRecovery(onRecovery: () => void, signal: AbortSignal): void {
  const recover = () => {
    noteTerminalRecoveryEvent();
    onRecovery();
  };
  window.addEventListener('pageshow', recover, { signal });
  document.addEventListener('visibilitychange', () => document.hidden || recover(), { signal });
  const stop = korvash.terminal.onRecoveryHint(({ reason }) => {
    if (normalizeTerminalRecoveryReason(reason)) recover();
  });
  signal.addEventListener('abort', stop);
}
