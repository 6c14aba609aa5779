/*
 * Shows one section of a machine's figures with its full list of rows, in a card that scrolls
 * within a height set by the caller. The section id picks the icon and list component from
 * SECTIONS, the wording from the texts and the rows from the machine, so these three must know the
 * same ids. Closing is left to the caller through onClose.
 */
import { useEffect, useRef } from 'react';
import { useTexts } from '../shell/i18n/useTexts.ts';
import { Button } from '../shell/kit/Button.tsx';
import type { MachineFigures, MonitorDetailSectionId } from './machineFigures.ts';
import { MonitorCard, SECTIONS } from './sections.tsx';

/**
 * A table section narrower than this is drawn as a list: 859 gives 'list', 860 gives 'full'. Other
 * sections are 'full' at any width.
 */
const TABLE_MIN_WIDTH = 860;

interface MonitorDetailDockProps<Id> {
  sectionId: Id;
  machine: MachineFigures;
  availableWidth: number;
  maxBodyHeight: number;
  onClose(): void;
}

/** The whole of a list that its card has no room for. Mounted anew for each section, it scrolls itself into view. */
export function MonitorDetailDock<Id extends MonitorDetailSectionId>({
  sectionId,
  machine,
  availableWidth,
  maxBodyHeight,
  onClose,
}: MonitorDetailDockProps<Id>) {
  const { icon, isTable, List } = SECTIONS[sectionId];
  const texts = useTexts().monitor;
  const { title, subtitle } = texts.sections[sectionId as MonitorDetailSectionId];
  const rows = machine.lists[sectionId];
  const dock = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Waits for the next frame before scrolling; the cleanup cancels it if the dock is gone by
    // then.
    const frame = requestAnimationFrame(() =>
      dock.current?.scrollIntoView({ block: 'nearest', behavior: 'smooth' }),
    );
    return () => cancelAnimationFrame(frame);
  }, []);
  const aside = (
    <>
      <span className="monitor-hint truncate">
        {subtitle} · {texts.rows(rows.length)}
      </span>
      <Button variant="ghost" size="xs" onClick={onClose}>
        {texts.closeDetail}
      </Button>
    </>
  );
  return (
    <div ref={dock} className="monitor-dock" data-monitor-detail-section={sectionId}>
      <MonitorCard icon={icon} title={title} aside={aside} isSource>
        <section
          className="monitor-dock__body"
          aria-label={title}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
          tabIndex={0}
          style={{ maxHeight: maxBodyHeight }}
        >
          <List
            rows={rows}
            totals={machine.totals}
            form={isTable && availableWidth < TABLE_MIN_WIDTH ? 'list' : 'full'}
          />
        </section>
      </MonitorCard>
    </div>
  );
}
