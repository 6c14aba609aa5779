import type { TerminalRecoveryHint } from '@tovrel/shared/desktop/terminal.ts';

type Reason = TerminalRecoveryHint['reason'];

const REASONS: readonly Reason[] = ['resume', 'unlock-screen', 'display-metrics-changed'];

/**
 * Grows whenever something may have spoilt the glyphs: the window comes back from sleep or a lock, it has a new display,
 * or a font is there only now.
 */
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
  // A font comes in a file for each script, which is fetched once a letter of it is to be shown.
  document.fonts.addEventListener('loadingdone', recover, { signal });
  document.addEventListener('visibilitychange', () => document.hidden || recover(), { signal });
  const stop = korvash.terminal.onRecoveryHint(({ reason }) => {
    if (normalizeTerminalRecoveryReason(reason)) recover();
  });
  signal.addEventListener('abort', stop);
}
