import type { MonitoredTerminals } from './MonitoredTerminals.ts';
import type { MonitorSession } from './MonitorSession.ts';

/**
 * Keeps a session asking its machine through a tab that can be asked: the one it has, else the preferred one, else
 * any owner. The counters stay, because every tab of a session reaches the same machine.
 */
export function ensureSourceTerminal(
  terminals: MonitoredTerminals,
  session: MonitorSession,
  preferredId?: string,
): void {
  const isReady = (terminalId: string) => isReadyMonitorTerminal(terminals, terminalId);
  if (isReady(session.sourceTerminalId)) return;
  const owners = [...session.ownerIdsByTerminalId.keys()];
  const next = [...(preferredId ? [preferredId] : []), ...owners].find(isReady) ?? owners[0];
  if (next === undefined) return;
  session.sourceTerminalId = next;
  session.targetPlatform = undefined;
}

function isReadyMonitorTerminal(terminals: MonitoredTerminals, terminalId: string): boolean {
  const terminal = terminals.getTerminalById(terminalId);
  return terminal?.runtimeState === 'ready' && terminal.capabilities.supportsMonitor;
}
