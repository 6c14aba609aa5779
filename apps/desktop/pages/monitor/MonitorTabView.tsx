/*
 * Turns the store's latest sample for one terminal into the view of its machine. The tab's
 * connection is looked at first, then whether a sample exists, and only then are the figures
 * drawn, in a compact or a full arrangement chosen by the available size. The chosen card modes
 * and the open detail section are local state, so they start afresh when the view is mounted for
 * another tab. The frame object hands machine, layout and detail toggle to the cards together.
 */
import { Activity } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { Notice } from '../shell/kit/Notice.tsx';
import { showLife } from '../shell/kit/showLife.ts';
import type { AppStore } from '../stores/AppStore.ts';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { CpuCard, type CpuMode, DeviceCards, MemoryCard, NetworkCard, type NetworkMode } from './cards.tsx';
import { CompactCards, KeyFigures } from './compactLayout.tsx';
import { formatAge, formatLoads, formatUptime } from './format.ts';
import { MonitorDetailDock } from './MonitorDetailDock.tsx';
import {
  cutSection,
  describeMachine,
  type MachineFigures,
  type MonitorDetailSectionId,
} from './machineFigures.ts';
import { detailBodyMaxHeight, getMonitorPresentationConfig } from './presentation.ts';
import { SummaryStrip } from './SummaryStrip.tsx';
import type { MonitorFrame } from './sections.tsx';

interface MonitorTabViewProps {
  store: AppStore;
  terminalId: string;
  terminalTitle: string;
  runtimeState: TerminalTab['runtimeState'];
  availableWidth: number;
  availableHeight: number;
}

/** The latest sample of a tab's machine, in the layout that the panel has room for. */
export const MonitorTabView = observer(function MonitorTabView(props: MonitorTabViewProps) {
  // A tab without a runtime state counts as ready, so it is not held at the connecting message.
  const { store, terminalId, terminalTitle, runtimeState = 'ready', availableWidth, availableHeight } = props;
  const [cpuMode, setCpuMode] = useState<CpuMode>('cores');
  const [networkMode, setNetworkMode] = useState<NetworkMode>('throughput');
  const [detailSectionId, setDetailSectionId] = useState<MonitorDetailSectionId | null>(null);
  const state = store.getMonitorTerminalState(terminalId);
  // Without a sample an empty object is described, because the machine is needed before the checks
  // further down can return early.
  const machine = describeMachine(state?.snapshot ?? {}, terminalTitle);
  const config = getMonitorPresentationConfig(availableWidth, availableHeight);

  // Closes the detail once its list fits on the card, for instance after the panel has grown or
  // rows have gone. Setting state while rendering makes React render again at once, and the null
  // then fails this test, so it cannot loop.
  if (detailSectionId && !cutSection(machine.lists, detailSectionId, config).hasOverflow)
    setDetailSectionId(null);
  // Stands above the early returns because hooks must run in the same order on each render. The
  // key listener exists only while a detail is open.
  useEffect(() => {
    if (!detailSectionId) return;
    const closeOnEscape = ({ key }: KeyboardEvent) => {
      if (key === 'Escape') setDetailSectionId(null);
    };
    window.addEventListener('keydown', closeOnEscape);
    return () => window.removeEventListener('keydown', closeOnEscape);
  }, [detailSectionId]);

  // The connection comes before the data: an exited tab shows this message even if an older sample
  // is still in the store.
  if (runtimeState === 'exited')
    return <EmptyState icon={Activity}>{store.i18n.t.terminal.disconnected(terminalTitle)}</EmptyState>;
  if (runtimeState !== 'ready')
    return (
      <EmptyState ref={showLife} icon={Activity} className="monitor-waiting">
        {store.i18n.t.terminal.connecting(terminalTitle)}
      </EmptyState>
    );
  // With no sample yet, an error takes the whole view. Once there is one, the error becomes a
  // banner above the last known figures.
  if (!state?.snapshot) {
    if (state?.lastError)
      return (
        <Notice tone="danger" className="monitor-failure">
          {state.lastError}
        </Notice>
      );
    return (
      <EmptyState
        ref={showLife}
        icon={Activity}
        className="monitor-waiting"
        title={store.i18n.t.monitor.noMetrics(terminalTitle)}
      >
        {store.i18n.t.monitor.noMetricsHint}
      </EmptyState>
    );
  }

  const frame: MonitorFrame = {
    machine,
    config,
    detailSectionId,
    // Choosing the open section again closes it, while another id replaces it. The dock is keyed
    // by the id, so the replacement is a new mount.
    toggleDetailSection: (id) => setDetailSectionId(id === detailSectionId ? null : id),
  };
  // Goes by the start of the mode's name, so a new compact mode must keep that prefix to get the
  // small cards.
  const isCompact = config.mode.startsWith('compact');
  return (
    <div className={`monitor-view monitor-view--${config.mode}`} data-monitor-presentation={config.mode}>
      <MachineHeader machine={machine} isCompact={isCompact} />
      {state.lastError && (
        <Notice tone="warning" className="monitor-banner">
          {state.lastError}
        </Notice>
      )}
      {isCompact ? <KeyFigures frame={frame} /> : <SummaryStrip frame={frame} state={state} />}
      {detailSectionId && (
        <MonitorDetailDock
          key={detailSectionId}
          sectionId={detailSectionId}
          machine={machine}
          availableWidth={availableWidth}
          maxBodyHeight={detailBodyMaxHeight(config.mode, availableHeight)}
          onClose={() => setDetailSectionId(null)}
        />
      )}
      <div className="monitor-grid monitor-cards">
        {isCompact ? (
          <CompactCards frame={frame} />
        ) : (
          <>
            <CpuCard frame={frame} mode={cpuMode} onModeChange={setCpuMode} />
            <MemoryCard frame={frame} />
            <NetworkCard frame={frame} state={state} mode={networkMode} onModeChange={setNetworkMode} />
            <DeviceCards frame={frame} />
          </>
        )}
      </div>
    </div>
  );
});

/**
 * Names the machine and, where there is room, tells its times. The compact form shows the shorter
 * hostname with the full label as its tooltip, and leaves the times out.
 */
function MachineHeader({ machine, isCompact }: { machine: MachineFigures; isCompact: boolean }) {
  const { uptimeSeconds, timestamp, loadAverage } = machine.snapshot;
  // The keys serve as the captions, in this order. LOAD is added only when the sample has a load
  // average, so no empty entry appears.
  const times = {
    UPTIME: formatUptime(uptimeSeconds),
    SYNC: formatAge(timestamp),
    ...(loadAverage && { LOAD: formatLoads(loadAverage) }),
  };
  return (
    <div className="monitor-header">
      <div className="monitor-identity">
        <span className="caps-label">{machine.kicker}</span>
        <strong className="truncate" title={machine.hostLabel}>
          {isCompact ? machine.hostname : machine.hostLabel}
        </strong>
        <span className="monitor-hint monitor-identity__meta truncate" title={machine.meta}>
          {machine.meta}
        </span>
      </div>
      {!isCompact && (
        <dl className="monitor-times">
          {Object.entries(times).map(([name, value]) => (
            <div key={name}>
              <dt className="caps-label">{name}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
    </div>
  );
}
