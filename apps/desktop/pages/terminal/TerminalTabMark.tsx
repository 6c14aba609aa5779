import { resolveTerminalTabIndicator, TerminalTabDot } from '../layout/frame/terminalTabLook.tsx';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';

const GAVE_UP = 'reconnect failed — click to retry';

/** A tab's dot, which tells how its reconnecting goes. By keyboard the retry is in the header's menu. */
export function TerminalTabMark({ tab, onRetry }: { tab: TerminalTab; onRetry(tabId: string): void }) {
  const state = resolveTerminalTabIndicator(tab);
  const { scheduled, gaveUp, attempt = 1 } = tab.reconnectState ?? {};
  if (scheduled) return <TerminalTabDot state={state} label={`reconnecting (attempt ${attempt})…`} />;
  if (!gaveUp) return <TerminalTabDot state={state} label={tab.runtimeState ?? 'initializing'} />;
  return (
    <span role="none" className="terminal-panel__retry" title={GAVE_UP} onClick={() => onRetry(tab.id)}>
      <TerminalTabDot state={state} label={GAVE_UP} />
    </span>
  );
}
