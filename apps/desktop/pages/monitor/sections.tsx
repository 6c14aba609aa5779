/*
 * Draws the cut lists of the monitor panel, the cards around them and the button that opens the
 * full detail of a list. A table gives each section id its icon and row component; a list is
 * looked up there, cut to the budget of the current mode and drawn in the form that the mode asks
 * for. The frame passed down carries the figures, the config and the id of the open detail.
 * Nothing here keeps state of its own: a press on the button goes back through the frame, whose
 * owner decides what is open.
 */
import { Cpu, Gauge, HardDrive, type LucideIcon, MemoryStick, Network } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import { useTexts } from '../shell/i18n/useTexts.ts';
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

/**
 * Row ties the component to the rows of its own list, so that the table below is checked entry by
 * entry.
 */
interface Section<Row> {
  icon: LucideIcon;
  List: ComponentType<ListProps<Row>>;
  /** Its full form is a table, which needs a wide panel. */
  isTable?: true;
}

/**
 * The mapped type demands an entry for each section id, so a new id does not compile until it has
 * an icon and a list here.
 */
export const SECTIONS: { [Id in MonitorDetailSectionId]: Section<MonitorLists[Id][number]> } = {
  'cpu-cores': {
    icon: Cpu,
    List: CoreList,
  },
  'cpu-processes': {
    icon: Cpu,
    // One component serves both process sections, and `by` tells them apart. It stands after the
    // spread so that the incoming props cannot replace it.
    List: (props) => <ProcessList {...props} by="cpu" />,
    isTable: true,
  },
  'memory-processes': {
    icon: MemoryStick,
    List: (props) => <ProcessList {...props} by="memory" />,
    isTable: true,
  },
  'network-interfaces': {
    icon: Network,
    List: InterfaceList,
    isTable: true,
  },
  'network-sockets': {
    icon: Network,
    List: SocketList,
    isTable: true,
  },
  'storage-disks': {
    icon: HardDrive,
    List: DiskList,
  },
  'gpu-devices': {
    icon: Gauge,
    List: GpuList,
  },
};

/** What every part of a layout is drawn from. */
export interface MonitorFrame {
  machine: MachineFigures;
  config: MonitorPresentationConfig;
  /**
   * Null while no detail is open. A single id means that at most one detail is open at a time.
   */
  detailSectionId: MonitorDetailSectionId | null;
  /**
   * Called with the same id to open and to close, so the implementation has to compare it with the
   * open one.
   */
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
  emptyText,
}: {
  frame: MonitorFrame;
  id: Id;
  emptyText?: string;
}) {
  const { machine, config } = frame;
  const { List } = SECTIONS[id];
  // The cast widens the generic id to the plain union, so the texts have a type that doesn't
  // depend on Id.
  const { items, empty } = useTexts().monitor.sections[id as MonitorDetailSectionId];
  const visibility = cutSection(machine.lists, id, config);
  // The hook above has to run before this return, since React needs the same hooks in each render,
  // also when a list becomes empty.
  if (visibility.totalCount === 0) return <p className="monitor-hint">{emptyText ?? empty}</p>;
  return (
    <>
      <List rows={visibility.rows} form={FORMS[config.mode]} totals={machine.totals} />
      <SectionOverflowControl
        visibility={visibility}
        itemLabel={items}
        active={frame.detailSectionId === id}
        onToggle={() => frame.toggleDetailSection(id)}
      />
    </>
  );
}

interface SectionOverflowControlProps {
  visibility: MonitorSectionVisibility;
  /** What the rows are, for a screen reader. */
  itemLabel: string;
  active: boolean;
  onToggle(): void;
}

function SectionOverflowControl({ visibility, itemLabel, active, onToggle }: SectionOverflowControlProps) {
  const texts = useTexts().monitor;
  // With a budget of 5, five disks get no button and six do. The texts are fetched before this
  // return for the same reason as in CutList.
  if (!visibility.hasOverflow) return null;
  return (
    <div className="monitor-overflow">
      <span className="monitor-hint">{texts.visible(visibility.visibleCount, visibility.totalCount)}</span>
      <Button variant="ghost" size="xs" aria-expanded={active} onClick={onToggle}>
        <span>
          {active ? texts.close : texts.open} <span className="visually-hidden">{itemLabel} </span>
          {texts.detail}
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

/**
 * When isSource is false the data attribute becomes undefined and is left out. React would write a
 * plain false as the text "false", and a selector that asks just for the attribute would still
 * match.
 */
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
  // With no open detail the chain gives undefined, which the comparison turns into false.
  // "memory-processes" belongs to memory and not to cpu, because just the beginning counts.
  return detailSectionId?.startsWith(subject) === true;
}
