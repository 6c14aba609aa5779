import { getTerminalConnectionTypeDefinition } from '@tovrel/shared/terminals/terminalConnections.ts';
import { Laptop, type LucideIcon, Server, SquareTerminal } from 'lucide-react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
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

/** The tooltip is `label`, or the name of the state; `named` is the one that it is called by, when that says more. */
export function TerminalTabDot({
  state,
  named = state,
  label,
}: {
  state: TerminalTabIndicator;
  named?: TerminalTabIndicator;
  label?: string;
}) {
  const { states } = useTexts().terminal;
  return <StatusDot {...DOTS[state]} label={label ?? states[named]} />;
}

/** A tab in the header of a panel that shows its machine, which can be reached or cannot. */
export function toMachineTab(
  { id, title, runtimeState = 'initializing' }: TerminalTab,
  Icon: LucideIcon,
): PanelTab {
  const trailing = (
    <TerminalTabDot state={runtimeState === 'ready' ? 'ready' : 'inactive'} named={runtimeState} />
  );
  return { value: id, label: title, leading: <Icon />, trailing };
}
