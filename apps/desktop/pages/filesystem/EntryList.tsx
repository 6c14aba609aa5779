import { useVirtualizer } from '@tanstack/react-virtual';
import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { File, Folder, FolderOpen, SearchX } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useState,
} from 'react';
import { Highlighted } from '../shell/Highlighted.tsx';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { TAKES_KEYS } from '../shell/kit/settleKeys.ts';
import { meantKey } from '../shell/meantKey.ts';
import { findTextMatches } from '../shell/textFind.ts';
import { EntryMenu, type FileContextMenu } from './EntryMenu.tsx';
import { handleRowDragStart, useEntryDropTarget } from './entryDrags.ts';
import { formatFileSize } from './rules/formatFileSize.ts';
import type { FilePanelModel } from './state/FilePanelModel.ts';

const LIST_PADDING = 4;

interface EntryListProps {
  ref: RefObject<HTMLDivElement | null>;
  model: FilePanelModel;
  rowHeight: number;
}

/** The entries of the directory. Only the rows in view are drawn. */
export const EntryList = observer(function EntryList({ ref, model, rowHeight }: EntryListProps) {
  const { store, browser, actions, transfers } = model;
  const t = store.i18n.t.filesystem;
  const { filteredEntries: entries, selectedPathSet: selected, filterText, currentPath, tab } = browser;
  const id = useId();
  const { hotFolder, dropTarget } = useEntryDropTarget(transfers.handleExplorerDrop);
  const [menu, setMenu] = useState<FileContextMenu | null>(null);
  /** The row that the keys start from. */
  const [cursor, setCursor] = useState(-1);

  const rows = useVirtualizer({
    count: entries.length,
    getScrollElement: () => ref.current,
    estimateSize: () => rowHeight,
    overscan: 8,
    paddingStart: LIST_PADDING,
    paddingEnd: LIST_PADDING,
  });
  useLayoutEffect(() => rows.measure(), [rows, rowHeight]);
  // Another directory starts at its top.
  useLayoutEffect(() => {
    ref.current?.scrollTo(0, 0);
    setCursor(-1);
    setMenu(null);
  }, [ref, tab.id, currentPath]);
  useEffect(
    () =>
      browser.reveals.add((index) => {
        setCursor(index);
        rows.scrollToIndex(index);
      }),
    [browser, rows],
  );

  const openMenu = (event: MouseEvent, index: number) => {
    event.preventDefault();
    event.stopPropagation();
    const entry = entries[index];
    if (!selected.has(entry.path)) browser.select(entry);
    setCursor(index);
    setMenu({ anchor: { x: event.clientX, y: event.clientY }, entries: browser.entriesAt(entry) });
  };
  /** Does by keyboard what the entries' menu offers; false for another key. */
  const workSelected = (event: KeyboardEvent): boolean => {
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
    const chosen = browser.selectedEntries;
    if (browser.isBusy || chosen.length === 0 || altKey || shiftKey) return false;
    const letter = (ctrlKey || metaKey) && meantKey(event);
    if (letter === 'c') transfers.setClipboardFromEntries(chosen, 'copy');
    else if (letter === 'x') transfers.setClipboardFromEntries(chosen, 'move');
    else if (key === 'Delete') actions.askToDelete(chosen);
    else if (key === 'F2' && chosen.length === 1) actions.startRename(chosen[0]);
    else return false;
    return true;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (workSelected(event)) return event.preventDefault();
    if (event.key === 'Enter' && browser.selectedEntries.length === 1)
      void actions.open(browser.selectedEntries[0]);
    const wanted = { ArrowDown: cursor + 1, ArrowUp: cursor - 1, Home: 0, End: entries.length }[event.key];
    if (wanted === undefined || entries.length === 0) return;
    event.preventDefault();
    const index = clamp(wanted, 0, entries.length - 1);
    browser.select(entries[index], { range: event.shiftKey });
    browser.reveals.notify(index);
  };

  const drawn = rows.getVirtualItems();
  const hasRows = entries.length > 0;
  const focusable = { tabIndex: 0, 'aria-label': currentPath || t.emptyDirectory };
  const listbox = {
    onKeyDown,
    'aria-multiselectable': true,
    'aria-activedescendant': drawn.some(({ index }) => index === cursor) ? id + cursor : undefined,
  };
  return (
    <>
      <div
        ref={ref}
        className="filesystem-list"
        role={hasRows ? 'listbox' : 'group'}
        {...(hasRows && listbox)}
        {...focusable}
        {...TAKES_KEYS}
        {...dropTarget}
      >
        {hasRows && (
          <div style={{ height: rows.getTotalSize(), paddingTop: drawn.at(0)?.start }}>
            {drawn.map(({ index, size }) => {
              const entry = entries[index];
              return (
                // biome-ignore lint/a11y: the list has the focus and takes the keys
                <div
                  // Entries whose names are not UTF-8 may have one path.
                  key={entry.name.includes('\ufffd') ? index : entry.path}
                  id={id + index}
                  role="option"
                  aria-selected={selected.has(entry.path)}
                  aria-posinset={index + 1}
                  aria-setsize={entries.length}
                  className="filesystem-row"
                  style={{ height: size }}
                  title={entry.path}
                  data-folder={entry.isDirectory ? entry.path : undefined}
                  data-drop-hot={hotFolder === entry.path || undefined}
                  draggable
                  onClick={({ shiftKey, ctrlKey, metaKey }) => {
                    browser.select(entry, { range: shiftKey, toggle: ctrlKey || metaKey });
                    setCursor(index);
                  }}
                  onDoubleClick={() => void actions.open(entry)}
                  onContextMenu={(event) => openMenu(event, index)}
                  onDragStart={(event) => handleRowDragStart(event, browser, entry)}
                >
                  <EntryCells entry={entry} filterText={filterText} directoryLabel={t.directoryLabel} />
                </div>
              );
            })}
          </div>
        )}
        {!hasRows && !browser.state.loading && currentPath && (
          <EmptyState icon={filterText ? SearchX : FolderOpen}>
            {filterText
              ? t.searchNoResults
              : browser.hiddenCount > 0
                ? t.onlyHidden(browser.hiddenCount)
                : t.emptyDirectory}
          </EmptyState>
        )}
      </div>
      {menu && <EntryMenu {...menu} model={model} onClose={() => setMenu(null)} />}
    </>
  );
});

interface EntryCellsProps {
  entry: FileSystemEntry;
  filterText: string;
  directoryLabel: string;
}

function EntryCells({ entry: { name, size, isDirectory }, filterText, directoryLabel }: EntryCellsProps) {
  return (
    <>
      {isDirectory ? <Folder className="filesystem-row__folder" /> : <File />}
      <span className="filesystem-row__name truncate">
        <Highlighted text={name} matches={findTextMatches(name, filterText)} />
      </span>
      <span className="filesystem-row__size tabular">
        {isDirectory ? directoryLabel : formatFileSize(size)}
      </span>
    </>
  );
}
