/*
 * Draws CPU, memory, network and disk as four tiles of the same build: a caption with its figure,
 * a graph or path, and a line of facts. Current figures come from the machine in the frame, while
 * the graphs read the histories kept in the monitor state. Missing values are left to the
 * formatters or shown as absent, so the four tiles stay in place.
 */
import type { ReactNode } from 'react';
import { useTexts } from '../shell/i18n/useTexts.ts';
import type { TerminalMonitorState } from '../stores/monitor/TerminalMonitorState.ts';
import { TrafficHistory } from './cards.tsx';
import { ABSENT, formatPercent, formatTraffic, formatUsage } from './format.ts';
import { MiniHistory } from './meters.tsx';
import type { MonitorFrame } from './sections.tsx';
import { resolveUsageTone } from './tones.ts';

/**
 * The common frame of the tiles, which leaves the figure and the graph to the caller.
 */
function Tile({
  label,
  value,
  facts,
  children,
}: {
  label: string;
  value: ReactNode;
  /**
   * Each text is also its React key, so the facts of one tile must differ. The CPU facts do so by
   * their prefix, even at equal percentages.
   */
  facts: string[];
  children: ReactNode;
}) {
  return (
    <div className="monitor-tile">
      <div className="monitor-tile__head">
        <span className="caps-label">{label}</span>
        {value}
      </div>
      <div className="monitor-tile__graph">{children}</div>
      <p className="monitor-facts">
        {facts.map((fact) => (
          <span key={fact}>{fact}</span>
        ))}
      </p>
    </div>
  );
}

/** The four figures that say at a glance how a machine is. */
export function SummaryStrip({ frame, state }: { frame: MonitorFrame; state: TerminalMonitorState }) {
  // The sample may lack cpu, memory or a primary disk, which is why they are read with optional
  // access below. A disk at 81.6 percent is shown as 82%.
  const {
    snapshot: { cpu, memory },
    totals,
    primaryDisk: disk,
    lists,
  } = frame.machine;
  const texts = useTexts().monitor;
  // The same number of bars goes to each graph, so the histories in the tiles cover equally many
  // samples.
  const limit = frame.config.historyBarCount;
  return (
    <div className="monitor-grid monitor-tiles">
      <Tile
        label="CPU"
        value={<span className="monitor-figure">{formatPercent(cpu?.usagePercent)}</span>}
        facts={[
          `USR ${formatPercent(cpu?.userPercent)}`,
          `SYS ${formatPercent(cpu?.systemPercent)}`,
          `IDLE ${formatPercent(cpu?.idlePercent)}`,
        ]}
      >
        <MiniHistory values={state.cpuHistory} limit={limit} />
      </Tile>
      <Tile
        label="RAM"
        value={<span className="monitor-figure">{formatPercent(memory?.usagePercent)}</span>}
        facts={[formatUsage(memory)]}
      >
        <MiniHistory values={state.memoryHistory} tone="memory" limit={limit} />
      </Tile>
      <Tile
        label="NET"
        value={<span className="monitor-tile__rates">{formatTraffic(totals)}</span>}
        facts={[`${lists['network-interfaces'].length} iface`, `${lists['network-sockets'].length} sockets`]}
      >
        <TrafficHistory state={state} direction="rx" limit={limit} />
        <TrafficHistory state={state} direction="tx" limit={limit} />
      </Tile>
      <Tile
        label="DISK"
        value={
          <span className="monitor-figure" data-ink={resolveUsageTone(disk?.usagePercent)}>
            {disk ? `${disk.usagePercent.toFixed(0)}%` : ABSENT}
          </span>
        }
        facts={[disk ? formatUsage(disk) : `${ABSENT} / ${ABSENT}`]}
      >
        <span className="monitor-tile__path mono truncate" title={disk?.mountPoint}>
          {disk?.mountPoint ?? texts.noDisk}
        </span>
      </Tile>
    </div>
  );
}
