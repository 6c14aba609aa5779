import type { TerminalService } from '@tovrel/backend/services/terminal/TerminalService.ts';
import type { DesktopTerminal } from '@tovrel/shared/desktop/terminal.ts';
import type { RenderableTerminal } from '@tovrel/shared/terminals/terminals.ts';

export type MachineNames = Pick<TerminalService, 'getMonitorIdentity'>;

/** The open tabs as windows learn of them. Remote clients are not told the machines. */
export function nameMachines(
  names: MachineNames,
  tabs: readonly RenderableTerminal[],
): { terminals: DesktopTerminal[] } {
  const terminals = tabs.map((tab) => ({
    ...tab,
    monitorIdentity: names.getMonitorIdentity(tab.id) ?? undefined,
  }));
  return { terminals };
}
