import type { TerminalRecoveryHint } from '@tovrel/shared/desktop/terminal.ts';
import type { DesktopShell, Display, ShellWindow } from '../shell/DesktopShell.ts';

const DISPLAY_METRICS_RECOVERY_KEYS: readonly (keyof Display)[] = [
  'bounds',
  'workArea',
  'scaleFactor',
  'rotation',
];

/** Tells every window when something has happened after which its terminals may have to be fitted anew. */
export function sendRecoveryHints(
  shell: Pick<DesktopShell, 'power' | 'displayMetricsChanged' | 'windows'>,
): void {
  shell.power.add((reason) => broadcastTerminalRecoveryHint(shell.windows(), reason));
  shell.displayMetricsChanged.add((changed) => {
    if (!changed.some((metric) => DISPLAY_METRICS_RECOVERY_KEYS.includes(metric))) return;
    broadcastTerminalRecoveryHint(shell.windows(), 'display-metrics-changed');
  });
}

/** Answers how many windows received it. */
export function broadcastTerminalRecoveryHint(
  windows: readonly ShellWindow[],
  reason: TerminalRecoveryHint['reason'],
): number {
  const alive = windows.filter((window) => !window.isDestroyed() && !window.page.isDestroyed());
  for (const { page } of alive) page.send('terminal:recoveryHint', { reason });
  return alive.length;
}
