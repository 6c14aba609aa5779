import { getTerminalConnectionTypeDefinition } from '@tovrel/shared/terminals/terminalConnections.ts';
import { Laptop, type LucideIcon, Server, SquareTerminal } from 'lucide-react';
import { StatusDot } from '../../shell/kit/StatusDot.tsx';
import type { TerminalTab } from '../../stores/terminals/TerminalTab.ts';
import type { PanelTab } from './PanelTab.tsx';

const ICONS = { local: Laptop, remote: Server, generic: SquareTerminal };

const DOTS = {
  ready: { tone: 'success' },
  initializing: { tone: 'warning' },
  reconnecting: { tone: 'warning' },
  exited: { hollow: true },
  inactive: { hollow: true },
} as const;

export type TerminalTabIndicator = keyof typeof DOTS;

export function resolveTerminalTabIcon(type: string | undefined): LucideIcon {
  return ICONS[getTerminalConnectionTypeDefinition(type).iconKind];
}

/** A remote tab is either ready or not. */
export function resolveTerminalTabIndicator({
  config,
  runtimeState = 'initializing',
  reconnectState,
}: Pick<TerminalTab, 'config' | 'runtimeState' | 'reconnectState'>): TerminalTabIndicator {
  if (reconnectState?.scheduled) return 'reconnecting';
  const isRemote = getTerminalConnectionTypeDefinition(config.type).iconKind === 'remote';
  return isRemote && runtimeState !== 'ready' ? 'inactive' : runtimeState;
}

/** `label` is the tooltip; without one, the state's own name. */
export function TerminalTabDot({ state, label = state }: { state: TerminalTabIndicator; label?: string }) {
  return <StatusDot {...DOTS[state]} label={label} />;
}

/** A tab in the header of a panel that shows its machine, which can be reached or cannot. */
export function toMachineTab(
  { id, title, runtimeState = 'initializing' }: TerminalTab,
  Icon: LucideIcon,
): PanelTab {
  const trailing = (
    <TerminalTabDot state={runtimeState === 'ready' ? 'ready' : 'inactive'} label={runtimeState} />
  );
  return { value: id, label: title, leading: <Icon />, trailing };
}
