/*
 * Builds the cards for CPU, memory, network, storage and GPU from the frame that the view hands
 * down. A card shows its main figures and then a CutList, which is given the id of the list to
 * show. For CPU and network that id depends on the mode, which the parent holds and changes
 * through onModeChange. A card is marked as source when the open detail belongs to it.
 */
import { Cpu, Gauge, HardDrive, MemoryStick, Network } from 'lucide-react';
import { useTexts } from '../shell/i18n/useTexts.ts';
import { SegmentedControl } from '../shell/kit/SegmentedControl.tsx';
import type { TerminalMonitorState } from '../stores/monitor/TerminalMonitorState.ts';
import {
  formatBytes,
  formatBytesPerSec,
  formatLoads,
  formatPercent,
  formatUsage,
  percentOf,
} from './format.ts';
import { InlineMeter, MiniHistory } from './meters.tsx';
import { CutList, MonitorCard, type MonitorFrame, showsDetailOf } from './sections.tsx';
import { resolveUsageTone } from './tones.ts';

/**
 * The values are also the ends of the list ids: 'cores' gives 'cpu-cores' and 'processes' gives
 * 'cpu-processes'. Renaming one means renaming its section too.
 */
export type CpuMode = 'cores' | 'processes';
export type NetworkMode = 'throughput' | 'sockets';

/**
 * The card keeps no mode of its own, so the parent must pass the new one back for the switch to
 * move.
 */
interface CardProps<Mode> {
  frame: MonitorFrame;
  mode: Mode;
  onModeChange(mode: Mode): void;
}

const CPU_MODES = [
  { value: 'cores', label: 'CORES' },
  { value: 'processes', label: 'TOP' },
] as const;
const NETWORK_MODES = [
  { value: 'throughput', label: 'TRAFFIC' },
  { value: 'sockets', label: 'SOCKETS' },
] as const;

/**
 * A large figure with small lines beside it. Undefined lines are skipped, and the others must
 * differ, as the text is the key.
 */
function FigureRow({ figure, lines }: { figure: string; lines: (string | undefined)[] }) {
  return (
    <div className="monitor-figure-row">
      <span className="monitor-figure">{figure}</span>
      <div>
        {lines.map(
          (line) =>
            line && (
              <p key={line} className="monitor-hint truncate" title={line}>
                {line}
              </p>
            ),
        )}
      </div>
    </div>
  );
}

export function CpuCard({ frame, mode, onModeChange }: CardProps<CpuMode>) {
  const { noCpu } = useTexts().monitor;
  const { cpu, loadAverage } = frame.machine.snapshot;
  // A sample without CPU data still gets its card, with a hint and without the mode switch or the
  // list.
  if (!cpu)
    return (
      <MonitorCard icon={Cpu} title="CPU">
        <p className="monitor-hint">{noCpu}</p>
      </MonitorCard>
    );
  const modes = (
    <SegmentedControl size="xs" aria-label="CPU" value={mode} options={CPU_MODES} onChange={onModeChange} />
  );
  return (
    <MonitorCard icon={Cpu} title="CPU" aside={modes} isSource={showsDetailOf(frame, 'cpu')}>
      <FigureRow
        figure={formatPercent(cpu.usagePercent)}
        lines={[cpu.modelName, loadAverage && `load ${formatLoads(loadAverage)}`]}
      />
      <div className="monitor-meters">
        <InlineMeter label="USER" value={formatPercent(cpu.userPercent)} percent={cpu.userPercent} />
        <InlineMeter
          label="SYSTEM"
          value={formatPercent(cpu.systemPercent)}
          percent={cpu.systemPercent}
          tone="warn"
        />
        <InlineMeter
          label="IDLE"
          value={formatPercent(cpu.idlePercent)}
          percent={cpu.idlePercent}
          tone="rx"
        />
      </div>
      <CutList frame={frame} id={`cpu-${mode}`} />
    </MonitorCard>
  );
}

/**
 * Shows use and availability as meters, adds swap only when its percentage is known, and closes
 * with the tags and the memory-heavy processes.
 */
export function MemoryCard({ frame }: { frame: MonitorFrame }) {
  const { noMemory } = useTexts().monitor;
  const {
    snapshot: { memory },
    swapPercent,
  } = frame.machine;
  if (!memory)
    return (
      <MonitorCard icon={MemoryStick} title="Memory">
        <p className="monitor-hint">{noMemory}</p>
      </MonitorCard>
    );
  const { usagePercent, availableBytes, cachedBytes, wiredBytes, compressedBytes, freeBytes } = memory;
  // Only undefined values are dropped, so a zero still counts as a figure. The cut comes after the
  // filter: with cache, compressed and free known and a count of 2, CACHE and COMP are shown, and
  // the unknown WIRED takes up no place.
  const tags = Object.entries({
    CACHE: cachedBytes,
    WIRED: wiredBytes,
    COMP: compressedBytes,
    FREE: freeBytes,
  })
    .filter(([, bytes]) => bytes !== undefined)
    .slice(0, frame.config.memoryTagCount);
  return (
    <MonitorCard icon={MemoryStick} title="MEMORY" isSource={showsDetailOf(frame, 'memory')}>
      <FigureRow
        figure={formatPercent(usagePercent)}
        lines={[formatUsage(memory), `avail ${formatBytes(availableBytes)}`]}
      />
      <div className="monitor-meters">
        <InlineMeter
          label="USED"
          value={formatBytes(memory.usedBytes)}
          percent={usagePercent}
          tone={resolveUsageTone(usagePercent)}
        />
        <InlineMeter
          label="AVAILABLE"
          value={formatBytes(availableBytes)}
          percent={percentOf(availableBytes, memory.totalBytes)}
          tone="rx"
        />
        {swapPercent !== undefined && (
          <InlineMeter label="SWAP" value={formatUsage(memory.swap)} percent={swapPercent} tone="warn" />
        )}
      </div>
      {tags.length > 0 && (
        <p className="monitor-facts">
          {tags.map(([name, bytes]) => (
            <span key={name}>
              [{name} {formatBytes(bytes)}]
            </span>
          ))}
        </p>
      )}
      <CutList frame={frame} id="memory-processes" />
    </MonitorCard>
  );
}

/** Both directions stand on one scale, which a peak keeps for as long as it is remembered. */
export function TrafficHistory({
  state,
  direction,
  limit,
}: {
  state: TerminalMonitorState;
  direction: 'rx' | 'tx';
  limit: number;
}) {
  // The scale is the highest value in both histories: rx of 200 and 50 with tx of 800 gives 800
  // for either graph. The 1 keeps it above zero when the histories are empty or hold only zeros.
  return (
    <MiniHistory
      values={state[`${direction}History`]}
      maxValue={Math.max(1, ...state.rxHistory, ...state.txHistory)}
      tone={`network-${direction}`}
      limit={limit}
    />
  );
}

export function NetworkCard({
  frame,
  state,
  mode,
  onModeChange,
}: CardProps<NetworkMode> & { state: TerminalMonitorState }) {
  const { totals, lists } = frame.machine;
  // With no interfaces the rates and graphs are left out even in throughput mode, but the list
  // below is still drawn.
  const count = lists['network-interfaces'].length;
  const modes = (
    <SegmentedControl
      size="xs"
      aria-label="Network"
      value={mode}
      options={NETWORK_MODES}
      onChange={onModeChange}
    />
  );
  // Sockets mode shows the list alone. Both graphs get the same bar count, so their bars line up
  // in time.
  return (
    <MonitorCard icon={Network} title="NETWORK" aside={modes} isSource={showsDetailOf(frame, 'network')}>
      {mode === 'throughput' && count > 0 && (
        <>
          <FigureRow
            figure={`↓ ${formatBytesPerSec(totals.rxBytesPerSec)}`}
            lines={[`↑ ${formatBytesPerSec(totals.txBytesPerSec)}`, `${count} interfaces`]}
          />
          {(['rx', 'tx'] as const).map((direction) => (
            <div key={direction} className="monitor-strip">
              <span className="monitor-hint">{direction.toUpperCase()}</span>
              <TrafficHistory state={state} direction={direction} limit={frame.config.historyBarCount} />
            </div>
          ))}
        </>
      )}
      <CutList frame={frame} id={mode === 'sockets' ? 'network-sockets' : 'network-interfaces'} />
    </MonitorCard>
  );
}

/** The storage card, and that of the GPUs where there are any; a small panel counts them in the heads. */
export function DeviceCards({ frame, counts }: { frame: MonitorFrame; counts?: boolean }) {
  // Storage is drawn even with no disks, whereas the GPU card needs at least one device.
  const { 'storage-disks': disks, 'gpu-devices': gpus } = frame.machine.lists;
  return (
    <>
      <MonitorCard
        icon={HardDrive}
        title="STORAGE"
        aside={counts && <Total of={disks} />}
        isSource={showsDetailOf(frame, 'storage')}
      >
        <CutList frame={frame} id="storage-disks" />
      </MonitorCard>
      {gpus.length > 0 && (
        <MonitorCard
          icon={Gauge}
          title="GPU"
          aside={counts && <Total of={gpus} />}
          isSource={showsDetailOf(frame, 'gpu')}
        >
          <CutList frame={frame} id="gpu-devices" />
        </MonitorCard>
      )}
    </>
  );
}

/**
 * Counts the whole list, including rows that the card has cut off.
 */
export function Total({ of }: { of: readonly unknown[] }) {
  return <span className="monitor-card__value">{of.length} total</span>;
}
