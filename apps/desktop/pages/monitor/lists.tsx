/*
 * Renders the lists of the monitor, with one component for each kind of row. Each takes rows that
 * are already ordered, and most turn them either into a table or blocks for the full form or into
 * two-line entries for the smaller ones. The small forms share CompactList and reuse the Metric
 * shape, while processes and sockets share MonitorTable in the full form. All wording of figures
 * comes from the format helpers, so the components only choose which figures go where.
 */
import type {
  MonitorDiskInfo,
  MonitorGpuInfo,
  MonitorNetworkConnection,
  MonitorNetworkInterface,
  MonitorProcessInfo,
} from '@tovrel/shared/terminals/resourceMonitor.ts';
import { Meter } from '../shell/kit/Meter.tsx';
import type { Metric } from './compactFigures.ts';
import {
  ABSENT,
  dotted,
  formatBytes,
  formatBytesPerSec,
  formatPercent,
  formatTraffic,
  formatUsage,
  formatWatts,
  isNumber,
  percentOf,
} from './format.ts';
import * as gpus from './gpuFigures.ts';
import { bothWays, type Traffic } from './machineFigures.ts';
import { InlineMeter, Pair } from './meters.tsx';
import {
  KIT_TONES,
  type MonitorTone,
  resolveGpuMemoryTone,
  resolveGpuPowerTone,
  resolveUsageTone,
} from './tones.ts';

// biome-ignore-start lint/suspicious/noArrayIndexKey: every sample replaces all rows, and none has a state or an identity to rely on

export interface ListProps<Row> {
  /**
   * Used in the order given; no list here sorts or cuts.
   */
  rows: readonly Row[];
  /** "full" is a table or a block a row, "list" two lines a row, and "compact" the same in a small panel. */
  form: 'full' | 'list' | 'compact';
  /**
   * The sums against which InterfaceList works out shares. They have to cover all interfaces, not
   * just the rows passed, or the shares come out too high.
   */
  totals: Traffic;
}

/**
 * Borrows Metric for its texts and tone; a percent would be ignored. The label and detail may be
 * cut off, so their titles keep the whole text. An empty detail leaves out its element.
 */
function CompactList({ rows }: { rows: readonly Metric[] }) {
  return (
    <ul className="monitor-list">
      {rows.map(({ label, detail, value, tone }, place) => (
        <li key={place}>
          <span className="truncate" title={label}>
            {label}
          </span>
          <span data-ink={tone}>{value}</span>
          {detail && (
            <span className="monitor-hint truncate" title={detail}>
              {detail}
            </span>
          )}
        </li>
      ))}
    </ul>
  );
}

/**
 * The object form is there for a cell that needs a tone. Plain strings and numbers are shown
 * without one.
 */
type Cell = string | number | { text: string; tone?: MonitorTone };

/** `columns` are the widths of a grid. */
function MonitorTable({ heads, columns, rows }: { heads: string[]; columns: string; rows: Cell[][] }) {
  // The header row and the body rows get the same column widths, which keeps them aligned. Heads,
  // widths and the cells of a row must therefore agree in number and order. The heads are also the
  // React keys of the cells and must differ from each other.
  const style = { gridTemplateColumns: columns };
  return (
    <table className="monitor-table">
      <thead>
        <tr style={style}>
          {heads.map((head) => (
            <th key={head} className="caps-label truncate">
              {head}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((cells, place) => (
          <tr key={place} style={style}>
            {cells.map((cell, column) => {
              // A number is made into a string because the title needs text as well. An undefined
              // tone makes React leave out the data-ink attribute.
              const { text, tone } =
                typeof cell === 'object' ? cell : { text: String(cell), tone: undefined };
              return (
                <td key={heads[column]} className="truncate" title={text} data-ink={tone}>
                  {text}
                </td>
              );
            })}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

export function CoreList({ rows }: ListProps<number>) {
  // The name of a core is its place in the rows, so they must start at the first core and keep
  // their order; sorting them by load would put wrong names on them. This is why describeMachine
  // passes the cores on unsorted.
  return (
    <div className="monitor-cores">
      {rows.map((percent, core) => {
        // Padded to two digits: place 3 gives "CPU03", place 12 gives "CPU12".
        const label = `CPU${String(core).padStart(2, '0')}`;
        return (
          <div key={label}>
            <span className="monitor-hint">{label}</span>
            <Meter label={label} percent={percent} />
            <span>{formatPercent(percent)}</span>
          </div>
        );
      })}
    </div>
  );
}

export function ProcessList({ rows, form, by }: ListProps<MonitorProcessInfo> & { by: 'cpu' | 'memory' }) {
  if (form === 'full') {
    // The second column depends on `by`, and the heads below make the same choice, so both must
    // change together. A list by memory shows the user in place of the CPU figure, as the memory
    // column is there in either case. Without a command line the name of the process is shown.
    const toCells = ({ pid, user, cpuPercent, memoryBytes, command, name }: MonitorProcessInfo) => [
      pid,
      by === 'cpu' ? formatPercent(cpuPercent) : user || ABSENT,
      formatBytes(memoryBytes),
      command || name,
    ];
    return (
      <MonitorTable
        heads={['PID', by === 'cpu' ? 'CPU' : 'USER', 'RSS', 'COMMAND']}
        columns="52px 46px 60px 1fr"
        rows={rows.map(toCells)}
      />
    );
  }
  const toRow = ({ name, pid, user, cpuPercent, memoryBytes }: MonitorProcessInfo) => {
    // The figure by which the list is ordered comes first: "12.5% · 300.0 MB" by CPU, "300.0 MB ·
    // 12.5%" by memory. Reversing in place is fine, since the array is made anew for each row.
    const figures = [formatPercent(cpuPercent), formatBytes(memoryBytes)];
    return {
      label: name,
      detail: dotted(`PID ${pid}`, user),
      value: dotted(...(by === 'cpu' ? figures : figures.reverse())),
    };
  };
  return <CompactList rows={rows.map(toRow)} />;
}

export function InterfaceList({ rows, form, totals }: ListProps<MonitorNetworkInterface>) {
  // Counts both directions together: 300 in and 100 out, of 1600 on the whole machine, gives
  // "25.0% share". With no traffic at all percentOf returns undefined, and the fallback makes that
  // "0.0% share" instead of "--".
  const shareOf = (entry: Traffic) =>
    `${formatPercent(percentOf(bothWays(entry), bothWays(totals)) ?? 0)} share`;
  if (form !== 'full')
    return (
      <CompactList
        rows={rows.map((entry) => ({
          label: entry.interface,
          detail: shareOf(entry),
          value: formatTraffic(entry),
        }))}
      />
    );
  // The heading line and the rates of each interface use the same class, and the empty span fills
  // the IFACE column, so that the rates stand under RX and TX.
  return (
    <div className="monitor-blocks">
      <div className="monitor-rates caps-label">
        <span>IFACE</span>
        <span>RX</span>
        <span>TX</span>
      </div>
      {rows.map((entry) => (
        <div key={entry.interface}>
          <Pair left={entry.interface} right={shareOf(entry)} className="monitor-pair--named" />
          <div className="monitor-rates">
            <span />
            <span data-ink="rx">↓ {formatBytesPerSec(entry.rxBytesPerSec)}</span>
            <span data-ink="tx">↑ {formatBytesPerSec(entry.txBytesPerSec)}</span>
          </div>
        </div>
      ))}
    </div>
  );
}

export function SocketList({ rows, form }: ListProps<MonitorNetworkConnection>) {
  // Listening sockets alone get a colour. The table puts it on the state cell, the small forms on
  // the value.
  const toneOf = ({ isListening }: MonitorNetworkConnection): MonitorTone => (isListening ? 'rx' : 'default');
  if (form === 'full') {
    // The order has to match the heads below. A port is replaced only when it is null or
    // undefined, so a port of 0 would still be shown, while an empty process name or state becomes
    // the absent mark.
    const toCells = (socket: MonitorNetworkConnection) => [
      socket.protocol.toUpperCase(),
      socket.processName || ABSENT,
      socket.localAddress,
      socket.localPort ?? ABSENT,
      socket.remoteHostCount,
      socket.connectionCount,
      { text: socket.state || ABSENT, tone: toneOf(socket) },
    ];
    return (
      <MonitorTable
        heads={['PROTO', 'PROC', 'BIND', 'PORT', 'HOSTS', 'CONN', 'STATE']}
        columns="44px 4fr 4fr 44px 46px 40px 3fr"
        rows={rows.map(toCells)}
      />
    );
  }
  const toRow = (socket: MonitorNetworkConnection) => {
    // Stands in as the label when the process is unknown, and is part of the detail in either
    // case.
    const address = `${socket.localAddress}:${socket.localPort ?? ABSENT}`;
    return {
      label: socket.processName || address,
      detail: dotted(`${socket.protocol.toUpperCase()} ${address}`, socket.state),
      value: `${socket.remoteHostCount} hosts · ${socket.connectionCount} conn`,
      tone: toneOf(socket),
    };
  };
  return <CompactList rows={rows.map(toRow)} />;
}

export function DiskList({ rows, form }: ListProps<MonitorDiskInfo>) {
  if (form !== 'full') {
    const toRow = (disk: MonitorDiskInfo) => {
      // The compact form puts the percentage first, as in "62.0% · 310.0 GB / 500.0 GB"; the list
      // form has the amounts first.
      const figures = [formatUsage(disk), formatPercent(disk.usagePercent)];
      const value = dotted(...(form === 'compact' ? figures.reverse() : figures));
      return {
        label: disk.mountPoint,
        detail: disk.filesystem,
        value,
        tone: resolveUsageTone(disk.usagePercent),
      };
    };
    return <CompactList rows={rows.map(toRow)} />;
  }
  // One tone function serves the blocks and the small rows, so a disk has the same level in each
  // form. KIT_TONES translates it into the tones that Meter takes.
  return (
    <div className="monitor-blocks">
      {rows.map((disk, place) => (
        <div key={place}>
          <Pair left={disk.mountPoint} right={formatUsage(disk)} className="monitor-pair--named" />
          <Meter
            label={disk.mountPoint}
            percent={disk.usagePercent}
            tone={KIT_TONES[resolveUsageTone(disk.usagePercent)]}
          />
          <Pair left={disk.filesystem} right={formatPercent(disk.usagePercent)} />
        </div>
      ))}
    </div>
  );
}

export function GpuList({ rows, form }: ListProps<MonitorGpuInfo>) {
  // `place` becomes the number of a GPU without a name, in both branches, so the same rows give
  // the same labels in each form.
  if (form === 'full')
    return (
      <div className="monitor-blocks">
        {rows.map((gpu, place) => (
          <GpuBlock key={place} gpu={gpu} label={gpus.gpuLabel(gpu, place)} />
        ))}
      </div>
    );
  const toRow = (gpu: MonitorGpuInfo, place: number) => ({
    label: gpus.gpuLabel(gpu, place),
    detail: dotted(gpus.formatGpuMemoryFootprint(gpu), gpus.formatGpuSupplemental(gpu)),
    value: gpus.formatGpuCompactValue(gpu),
  });
  return <CompactList rows={rows.map(toRow)} />;
}
// biome-ignore-end lint/suspicious/noArrayIndexKey: see above

function GpuBlock({ gpu, label }: { gpu: MonitorGpuInfo; label: string }) {
  const { utilizationPercent: load, memoryUtilizationPercent: controller, powerUsageWatts } = gpu;
  // Memory and power may be undefined here. Their meters then show an empty bar beside the text.
  const memory = gpus.resolveGpuMemoryUsagePercent(gpu);
  const power = gpus.resolveGpuPowerUsagePercent(gpu);
  const footprint = gpus.formatGpuMemoryFootprint(gpu);
  // GPU and VRAM meters are always there; MEM and POWER need a finite reading, and 0 counts as
  // one. POWER without a known limit shows the draw over an empty bar. In the last line the
  // footprint stands in for missing supplemental facts, and the draw for a missing temperature.
  return (
    <div>
      <Pair left={label} right={formatPercent(load)} className="monitor-pair--named" />
      <div className="monitor-meters">
        <InlineMeter label="GPU" value={formatPercent(load)} percent={load} tone="warn" />
        <InlineMeter label="VRAM" value={footprint} percent={memory} tone={resolveGpuMemoryTone(memory)} />
        {isNumber(controller) && (
          <InlineMeter label="MEM" value={formatPercent(controller)} percent={controller} tone="rx" />
        )}
        {isNumber(powerUsageWatts) && (
          <InlineMeter
            label="POWER"
            value={gpus.formatGpuPowerFootprint(gpu)}
            percent={power}
            tone={resolveGpuPowerTone(power)}
          />
        )}
      </div>
      <Pair
        left={gpus.formatGpuSupplemental(gpu) || footprint}
        right={gpus.formatGpuTemperature(gpu) || formatWatts(powerUsageWatts)}
      />
    </div>
  );
}
