import { getTerminalConnectionTypeDefinition } from '@tovrel/shared/terminalConnections.ts';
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

/** A terminal tab in a header, under the icon of its connection unless the panel has one of its own. */
export function toPanelTab(tab: TerminalTab, Icon = resolveTerminalTabIcon(tab.config.type)): PanelTab {
  const trailing = <TerminalTabDot state={resolveTerminalTabIndicator(tab)} />;
  return { value: tab.id, label: tab.title, leading: <Icon />, trailing };
}
