/*
 * Draws the entries of the current section as a virtual list under a row of column headers. The
 * section's definition supplies the entries, the columns and whether a row can be opened or
 * played; the virtualizer picks which indexes to draw and where. A click on a row hands its entry
 * to `ManagerState`, whose `editingId` in turn marks the selected row.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { Pencil, Play, SquareTerminal } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type CSSProperties, useRef } from 'react';
import { classNames } from '../shell/kit/classNames.ts';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { ListRow } from '../shell/kit/ListRow.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import type { ManagerState } from './ManagerState.ts';
import { openEntry } from './openEntry.ts';
import { playEntry } from './playEntry.ts';
import type { EntryColumn, SavedEntry } from './SectionDefinition.ts';

/** The token `--row-height`. */
const ROW_HEIGHT_PX = 28;

/** The entries of the section in their stored order; of thousands only those in sight are drawn. */
export const EntryList = observer(function EntryList({
  store,
  state,
}: {
  store: AppStore;
  state: ManagerState;
}) {
  const { t } = store.i18n;
  const { definition, editingId } = state;
  const { play, open } = definition;
  const entries = definition.getEntries(store);
  const columns = definition.columns(t, store);
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: entries.length,
    // A getter, because the ref is still null while the first render runs.
    getScrollElement: () => scroller.current,
    // No row is measured, so this estimate is the real layout: row 10 starts at 280 px, and 1000
    // entries make 28000 px. A row drawn at another height would overlap its neighbour or leave a
    // gap.
    estimateSize: () => ROW_HEIGHT_PX,
    overscan: 8,
  });
  // Set once on the scroller and inherited by header and rows, so that their columns line up.
  // Widths of `2fr` and none give `minmax(0, 2fr) minmax(0, 1fr)`; the zero minimum lets a column
  // become narrower than its text. The cast is needed because `CSSProperties` knows no custom
  // properties.
  const grid = {
    '--columns': columns.map(({ width = '1fr' }) => `minmax(0, ${width})`).join(' '),
    '--row-actions': play || open ? 2 : 1,
  } as CSSProperties;

  return (
    <div ref={scroller} className="connections-list" style={grid}>
      <div className="connections-list__head caps-label">
        <Cells columns={columns} text={({ header }) => header} />
      </div>
      {entries.length === 0 && <EmptyState icon={definition.icon}>{definition.emptyText(t)}</EmptyState>}
      <div className="connections-list__rows" style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, start }) => {
          // The index is in range because `count` comes from the same array in this render.
          const entry = entries[index];
          const edit = () => state.startEdit(entry);
          return (
            <ListRow
              key={index}
              style={{ top: start }}
              title={t.common.edit}
              label={<Cells columns={columns} text={({ cell }) => String(cell(entry) ?? '')} />}
              selected={entry.id === editingId}
              onClick={edit}
              actions={
                <>
                  {open && (
                    <IconButton
                      size="xs"
                      icon={SquareTerminal}
                      label={t.connections.open}
                      onClick={() => openEntry(store, definition, entry.id)}
                    />
                  )}
                  {play && (
                    <IconButton
                      size="xs"
                      icon={Play}
                      label={play.label(t)}
                      onClick={({ timeStamp }) => playEntry(store, definition, entry, timeStamp)}
                    />
                  )}
                  {/* The row itself is the keyboard's way in. */}
                  <IconButton size="xs" icon={Pencil} label={t.common.edit} tabIndex={-1} onClick={edit} />
                </>
              }
            />
          );
        })}
      </div>
    </div>
  );
});

interface CellsProps {
  columns: EntryColumn<SavedEntry>[];
  /**
   * Called twice for each cell, for the tooltip and for the content, so it should be cheap and
   * free of side effects.
   */
  text(column: EntryColumn<SavedEntry>): string;
}

/**
 * Serves header and rows alike. The header text is the React key, so it must be unique among a
 * section's columns.
 */
function Cells({ columns, text }: CellsProps) {
  return (
    <span className="connections-cells">
      {columns.map((column) => (
        <span
          key={column.header}
          className={classNames('truncate', column.look && `connections-cell--${column.look}`)}
          title={text(column)}
        >
          {text(column)}
        </span>
      ))}
    </span>
  );
}
