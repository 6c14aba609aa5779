import { resolveTerminalTabIndicator, TerminalTabDot } from '../layout/frame/terminalTabLook.tsx';
import { useTexts } from '../shell/i18n/useTexts.ts';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';

/** A tab's dot, which tells how its reconnecting goes. By keyboard the retry is in the header's menu. */
export function TerminalTabMark({ tab, onRetry }: { tab: TerminalTab; onRetry(tabId: string): void }) {
  const texts = useTexts().terminal;
  const state = resolveTerminalTabIndicator(tab);
  const { scheduled, gaveUp, attempt = 1 } = tab.reconnectState ?? {};
  if (scheduled) return <TerminalTabDot state={state} label={texts.reconnecting(attempt)} />;
  if (!gaveUp) return <TerminalTabDot state={state} named={tab.runtimeState ?? 'initializing'} />;
  return (
    <span role="none" className="terminal-panel__retry" title={texts.gaveUp} onClick={() => onRetry(tab.id)}>
      <TerminalTabDot state={state} label={texts.gaveUp} />
    </span>
  );
}
