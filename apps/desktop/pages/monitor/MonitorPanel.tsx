/*
 * Puts the monitor tabs in a panel header and, below it, one of three bodies: a note that there
 * are no connections, an offer to start sampling, or the live view of the active tab. The choice
 * follows from the active tab and from whether the store samples it. The switch in the header and
 * the start button share one toggle, so they act on the same tab. The measured size of the body
 * goes down to the view, which picks its layout by it.
 */
import { Activity, Pause } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useRef } from 'react';
import { PanelHeader } from '../layout/frame/PanelHeader.tsx';
import type { PanelRendererProps } from '../layout/frame/PanelRendererProps.ts';
import { PanelTabBar } from '../layout/frame/PanelTabBar.tsx';
import { toMachineTab } from '../layout/frame/terminalTabLook.tsx';
import { useTexts } from '../shell/i18n/useTexts.ts';
import { Button } from '../shell/kit/Button.tsx';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { Switch } from '../shell/kit/Switch.tsx';
import { TAKES_KEYS } from '../shell/kit/settleKeys.ts';
import { useElementSize } from '../shell/kit/useElementSize.ts';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { MonitorTabView } from './MonitorTabView.tsx';
import './monitor.css';

/** The load of the machines behind its tabs. The store samples them; the panel only shows and switches. */
export const MonitorPanel = observer(function MonitorPanel({
  tabs,
  ...panel
}: PanelRendererProps & { tabs: readonly TerminalTab[] }) {
  const { store, activeTabId } = panel;
  // An active id that matches none of the tabs falls back on the first one. With no tabs at all
  // this is undefined, and the header shows neither the switch nor the tab bar.
  const active: TerminalTab | undefined = tabs.find(({ id }) => id === activeTabId) ?? tabs[0];
  // Sampling is switched for each tab by its id, so pausing one machine leaves the others as they
  // are.
  const enabled = active !== undefined && store.isMonitorSourceEnabled(active.id);
  // Asks the store for the opposite of what is shown now, and does nothing without an active tab.
  const toggle = () => active && store.setMonitorEnabled(active.id, !enabled);

  const body = useRef<HTMLElement>(null);
  // Measures the section itself, which is present in all three states, so the ref stays on one
  // element while the contents change.
  const size = useElementSize(body);

  const { monitorKind } = store.i18n.t.layout;
  const texts = store.i18n.t.monitor;
  return (
    <>
      <PanelHeader
        {...panel}
        kind="monitor"
        actions={active && <MonitorToggle enabled={enabled} onToggle={toggle} />}
      >
        {active && (
          <PanelTabBar
            {...panel}
            kind="monitor"
            activeTabId={active.id}
            onRequestCloseTabs={undefined}
            tabs={tabs.map((tab) => toMachineTab(tab, Activity))}
          />
        )}
      </PanelHeader>
      <section
        ref={body}
        className="monitor-body selectable"
        aria-label={monitorKind}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        tabIndex={0}
        {...TAKES_KEYS}
      >
        {!active && (
          <EmptyState icon={Activity}>
            {monitorKind}: {texts.noConnections}
          </EmptyState>
        )}
        {active && !enabled && (
          <EmptyState
            icon={Pause}
            title={texts.off}
            action={
              <Button size="sm" onClick={toggle}>
                {texts.start}
              </Button>
            }
          >
            {texts.offHint}
          </EmptyState>
        )}
        {active && enabled && (
          <MonitorTabView
            key={active.id}
            store={store}
            terminalId={active.id}
            terminalTitle={active.title}
            runtimeState={active.runtimeState}
            availableWidth={size.width}
            availableHeight={size.height}
          />
        )}
      </section>
    </>
  );
});

function MonitorToggle({ enabled, onToggle }: { enabled: boolean; onToggle(): void }) {
  const { pause, resume } = useTexts().monitor;
  // Names what a click will do, not the current state: a monitor that is on is labelled with
  // pause.
  const label = enabled ? pause : resume;
  return (
    <Switch
      compact
      className="monitor-toggle"
      checked={enabled}
      onChange={onToggle}
      title={label}
      aria-label={label}
    />
  );
}
