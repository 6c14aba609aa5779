import { Cpu, Gauge, HardDrive, type LucideIcon, MemoryStick, Network } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import { Button } from '../shell/kit/Button.tsx';
import {
  CoreList,
  DiskList,
  GpuList,
  InterfaceList,
  type ListProps,
  ProcessList,
  SocketList,
} from './lists.tsx';
import {
  cutSection,
  type MachineFigures,
  type MonitorDetailSectionId,
  type MonitorLists,
} from './machineFigures.ts';
import type {
  MonitorPresentationConfig,
  MonitorPresentationMode,
  MonitorSectionVisibility,
} from './presentation.ts';

interface Section<Row> {
  title: string;
  subtitle: string;
  icon: LucideIcon;
  /** What the rows are, for a screen reader. */
  itemLabel: string;
  emptyText: string;
  List: ComponentType<ListProps<Row>>;
  /** Its full form is a table, which needs a wide panel. */
  isTable?: true;
}

export const SECTIONS: { [Id in MonitorDetailSectionId]: Section<MonitorLists[Id][number]> } = {
  'cpu-cores': {
    title: 'CPU CORES',
    subtitle: 'Per-core usage map',
    icon: Cpu,
    itemLabel: 'cpu cores',
    emptyText: 'Per-core data is unavailable for this target.',
    List: CoreList,
  },
  'cpu-processes': {
    title: 'CPU TOP',
    subtitle: 'Sorted by CPU pressure',
    icon: Cpu,
    itemLabel: 'processes',
    emptyText: 'No process data.',
    List: (props) => <ProcessList {...props} by="cpu" />,
    isTable: true,
  },
  'memory-processes': {
    title: 'MEMORY TOP',
    subtitle: 'Sorted by resident memory',
    icon: MemoryStick,
    itemLabel: 'processes',
    emptyText: 'No process memory data.',
    List: (props) => <ProcessList {...props} by="memory" />,
    isTable: true,
  },
  'network-interfaces': {
    title: 'NETWORK IFACES',
    subtitle: 'Traffic split by interface',
    icon: Network,
    itemLabel: 'interfaces',
    emptyText: 'No interface throughput data.',
    List: InterfaceList,
    isTable: true,
  },
  'network-sockets': {
    title: 'SOCKET HOTSPOTS',
    subtitle: 'Connection fan-out by process',
    icon: Network,
    itemLabel: 'sockets',
    emptyText: 'No socket data.',
    List: SocketList,
    isTable: true,
  },
  'storage-disks': {
    title: 'STORAGE',
    subtitle: 'Sorted by usage pressure',
    icon: HardDrive,
    itemLabel: 'disks',
    emptyText: 'No disk data.',
    List: DiskList,
  },
  'gpu-devices': {
    title: 'GPU',
    subtitle: 'Accelerator load and memory',
    icon: Gauge,
    itemLabel: 'gpus',
    emptyText: 'No GPU data.',
    List: GpuList,
  },
};

/** What every part of a layout is drawn from. */
export interface MonitorFrame {
  machine: MachineFigures;
  config: MonitorPresentationConfig;
  detailSectionId: MonitorDetailSectionId | null;
  toggleDetailSection(id: MonitorDetailSectionId): void;
}

const FORMS: Record<MonitorPresentationMode, ListProps<unknown>['form']> = {
  standard: 'full',
  dense: 'list',
  'compact-horizontal': 'compact',
  'compact-vertical': 'compact',
};

/** As much of a list as the mode has room for, and the way to the rest. */
export function CutList<Id extends MonitorDetailSectionId>({
  frame,
  id,
  emptyText = SECTIONS[id].emptyText,
}: {
  frame: MonitorFrame;
  id: Id;
  emptyText?: string;
}) {
  const { machine, config } = frame;
  const { List, itemLabel } = SECTIONS[id];
  const visibility = cutSection(machine.lists, id, config);
  if (visibility.totalCount === 0) return <p className="monitor-hint">{emptyText}</p>;
  return (
    <>
      <List rows={visibility.rows} form={FORMS[config.mode]} totals={machine.totals} />
      <SectionOverflowControl
        visibility={visibility}
        itemLabel={itemLabel}
        active={frame.detailSectionId === id}
        onToggle={() => frame.toggleDetailSection(id)}
      />
    </>
  );
}

interface SectionOverflowControlProps {
  visibility: MonitorSectionVisibility;
  itemLabel: string;
  active: boolean;
  onToggle(): void;
}

function SectionOverflowControl({ visibility, itemLabel, active, onToggle }: SectionOverflowControlProps) {
  if (!visibility.hasOverflow) return null;
  return (
    <div className="monitor-overflow">
      <span className="monitor-hint">
        VISIBLE {visibility.visibleCount} / {visibility.totalCount}
      </span>
      <Button variant="ghost" size="xs" aria-expanded={active} onClick={onToggle}>
        <span>
          {active ? 'Close' : 'Open'} <span className="visually-hidden">{itemLabel} </span>detail
        </span>
      </Button>
    </div>
  );
}

interface MonitorCardProps {
  icon: LucideIcon;
  title: string;
  /** At the right of the title. */
  aside?: ReactNode;
  /** Whether the open detail is of one of its lists. */
  isSource?: boolean;
  children: ReactNode;
}

export function MonitorCard({ icon: Icon, title, aside, isSource, children }: MonitorCardProps) {
  return (
    <div className="monitor-card" data-detail-source={isSource || undefined}>
      <div className="monitor-card__head">
        <span className="monitor-card__title caps-label">
          <Icon />
          {title}
        </span>
        {aside}
      </div>
      {children}
    </div>
  );
}

/** Whether the open detail is of a subject, which is the first word of its sections' ids. */
export function showsDetailOf(
  { detailSectionId }: MonitorFrame,
  subject: 'cpu' | 'memory' | 'network' | 'storage' | 'gpu',
): boolean {
  return detailSectionId?.startsWith(subject) === true;
}
