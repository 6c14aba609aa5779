/*
 * Draws the small forms of the monitor: the key figures and the cards with the cut lists. Both
 * components get the same frame, whose machine part holds the figures already sorted and summed,
 * so nothing is measured or ordered here. The mode in the frame's config decides between bars and
 * columns with pills.
 */
import { Activity, Cpu, Network } from 'lucide-react';
import { useTexts } from '../shell/i18n/useTexts.ts';
import { DeviceCards, Total } from './cards.tsx';
import { barMetrics, ultraInfoPills, ultraMetricModules } from './compactFigures.ts';
import { formatTraffic } from './format.ts';
import { CompactColumnMetric, CompactInfoPill, InlineMeter } from './meters.tsx';
import { CutList, MonitorCard, type MonitorFrame, showsDetailOf } from './sections.tsx';

export function KeyFigures({ frame: { machine, config } }: { frame: MonitorFrame }) {
  // Any mode other than this one gets the columns and pills. The labels serve as React keys in
  // both branches, so they must stay unique within one array of figures.
  if (config.mode === 'compact-vertical') {
    return (
      <div className="monitor-keys">
        {barMetrics(machine).map((metric) => (
          <InlineMeter key={metric.label} {...metric} />
        ))}
      </div>
    );
  }
  return (
    <div className="monitor-keys">
      <div className="monitor-columns">
        {ultraMetricModules(machine).map((metric) => (
          <CompactColumnMetric key={metric.label} {...metric} />
        ))}
      </div>
      <div className="monitor-pills">
        {ultraInfoPills(machine).map((pill) => (
          <CompactInfoPill key={pill.label} {...pill} />
        ))}
      </div>
    </div>
  );
}

export function CompactCards({ frame }: { frame: MonitorFrame }) {
  const { noInterfaces } = useTexts().monitor;
  const { lists, totals } = frame.machine;
  // The counts in the network card come from the full lists, not from rows cut to a budget. The
  // socket heading and list are tested with `length > 0`, because React would print a bare 0.
  const sockets = lists['network-sockets'];
  return (
    <>
      <MonitorCard
        icon={Cpu}
        title="TOP PROC"
        aside={<Total of={lists['cpu-processes']} />}
        isSource={showsDetailOf(frame, 'cpu')}
      >
        <CutList frame={frame} id="cpu-processes" />
      </MonitorCard>
      <MonitorCard
        icon={Network}
        title="NET"
        aside={<span className="monitor-card__value">{formatTraffic(totals)}</span>}
        isSource={showsDetailOf(frame, 'network')}
      >
        <CutList frame={frame} id="network-interfaces" emptyText={noInterfaces} />
        <p className="monitor-facts">
          <span>{lists['network-interfaces'].length} iface</span>
          <span>{sockets.length} sockets</span>
          <span>{sockets.filter(({ isListening }) => isListening).length} listen</span>
        </p>
        {sockets.length > 0 && (
          <>
            <span className="monitor-card__title caps-label">
              <Activity />
              ACTIVE SOCKETS
            </span>
            <CutList frame={frame} id="network-sockets" />
          </>
        )}
      </MonitorCard>
      <DeviceCards frame={frame} counts />
    </>
  );
}
