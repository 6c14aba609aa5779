import { EllipsisVertical, Folder } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type CSSProperties, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { fromPanelSize } from '../layout/frame/fromPanelSize.ts';
import { PanelHeader } from '../layout/frame/PanelHeader.tsx';
import type { PanelRendererProps } from '../layout/frame/PanelRendererProps.ts';
import { PanelTabBar } from '../layout/frame/PanelTabBar.tsx';
import { toMachineTab } from '../layout/frame/terminalTabLook.tsx';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { MenuItem } from '../shell/kit/Menu.tsx';
import { MenuButton } from '../shell/kit/MenuButton.tsx';
import { StatusLine } from '../shell/kit/StatusLine.tsx';
import { letKeysGo } from '../shell/kit/settleKeys.ts';
import { meantKey } from '../shell/meantKey.ts';
import { PanelFindBar } from '../shell/PanelFindBar.tsx';
import { findResultLabel, usePanelFind } from '../shell/usePanelFind.ts';
import { isDisconnected, type TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { EntryList } from './EntryList.tsx';
import { ConflictDialog, DeleteDialog } from './FileDialogs.tsx';
import { FileToolbar } from './FileToolbar.tsx';
import { InlineActionBar } from './InlineActionBar.tsx';
import { resolveFilesystemToolbarMode, resolvePanelMetrics } from './rules/panelMetrics.ts';
import { FilePanelModel } from './state/FilePanelModel.ts';
import { TransferList } from './TransferList.tsx';
import './FileSystemPanel.css';

type FileSystemPanelProps = PanelRendererProps & { tabs: readonly TerminalTab[] };

/** Browses the machine of one tab at a time. */
export const FileSystemPanel = observer(function FileSystemPanel(props: FileSystemPanelProps) {
  const { store, tabs, activeTabId } = props;
  const active = tabs.find(({ id }) => id === activeTabId) ?? tabs.at(0);
  if (active) return <Browser {...props} active={active} />;
  return (
    <>
      <PanelHeader {...props} kind="filesystem">
        <PanelTabBar {...props} kind="filesystem" tabs={[]} />
      </PanelHeader>
      <EmptyState icon={Folder}>{store.i18n.t.filesystem.noTerminalTabs}</EmptyState>
    </>
  );
});

const Browser = observer(function Browser({
  active,
  tabs,
  ...panel
}: FileSystemPanelProps & { active: TerminalTab }) {
  const { store, panelId } = panel;
  const { t } = store.i18n;
  const [model] = useState(() => new FilePanelModel(store, active));
  const { browser, transfers } = model;
  useEffect(() => model.start(), [model]);
  useLayoutEffect(() => {
    // Where the machine before has gone, nobody chose this one, and what is typed on is not meant for it.
    const isChosen = tabs.some(({ id }) => id === browser.tab.id);
    if (!isChosen && store.layout.focusedPanelId === panelId) letKeysGo();
    model.showTab(active, isChosen);
  }, [store, panelId, model, browser, active, tabs]);

  const find = usePanelFind();
  useLayoutEffect(() => browser.setFilter(find.query), [browser, find.query]);

  const list = useRef<HTMLDivElement>(null);
  const pasteOnShortcut = (event: KeyboardEvent) => {
    if (!isPasteShortcut(event) || !store.fileSystemClipboard) return;
    event.preventDefault();
    if (!event.repeat) transfers.handlePasteClipboard();
  };

  const { fontSize, rowHeight } = resolvePanelMetrics(store.settings?.terminal?.fontSize);
  const matchCount = find.isOpen ? browser.filteredEntries.length : 0;
  return (
    <div
      role="none"
      className="filesystem-panel"
      data-toolbar={fromPanelSize(store.layout, panelId, ({ width }) => resolveFilesystemToolbarMode(width))}
      style={{ '--file-font-size': `${fontSize}px` } as CSSProperties}
      tabIndex={-1}
      onKeyDownCapture={find.onKeyDownCapture}
      onKeyDown={pasteOnShortcut}
    >
      <PanelHeader {...panel} kind="filesystem" actions={<MoreMenu key={active.id} model={model} />}>
        <PanelTabBar
          {...panel}
          kind="filesystem"
          tabs={tabs.map((tab) => toMachineTab(tab, Folder))}
          onRequestCloseTabs={undefined}
        />
      </PanelHeader>
      <FileToolbar key={active.id} model={model} />
      <InlineActionBar model={model} />
      <div className="filesystem-body">
        {find.isOpen && (
          <PanelFindBar
            inputRef={find.inputRef}
            value={find.query}
            placeholder={t.filesystem.searchPlaceholder}
            resultLabel={findResultLabel(t, find.query, browser.searchResultIndex, matchCount)}
            disableNavigation={matchCount === 0}
            onChange={find.setQuery}
            onPrevious={() => browser.stepResult('previous')}
            onNext={() => browser.stepResult('next')}
            onClose={find.close}
          />
        )}
        <EntryList ref={list} model={model} rowHeight={rowHeight} />
        <TransferList store={store} activeTabId={active.id} />
      </div>
      <Footer model={model} />
      <DeleteDialog model={model} />
      <ConflictDialog model={model} />
    </div>
  );
});

const MoreMenu = observer(function MoreMenu({ model: { store, browser } }: { model: FilePanelModel }) {
  const { t } = store.i18n;
  return (
    <MenuButton icon={EllipsisVertical} label={t.common.showMore} disabled={browser.isBusy}>
      <MenuItem checked={browser.showHiddenFiles} onSelect={browser.toggleHiddenFiles}>
        {t.filesystem.showHiddenFiles}
      </MenuItem>
    </MenuButton>
  );
});

/** What has just happened, else what can be done here. */
const Footer = observer(function Footer({ model: { store, browser, transfers } }: { model: FilePanelModel }) {
  const { errorMessage, statusMessage, loading } = browser.state;
  const { filesystem, terminal } = store.i18n.t;
  const { title, runtimeState } = browser.tab;
  const { loadingDirectory, doubleClickToOpenEditor } = filesystem;
  const isWaiting = runtimeState === 'initializing';
  const hint = isWaiting ? terminal.connecting(title) : (transfers.clipboardHint ?? doubleClickToOpenEditor);
  const error = isDisconnected(browser.tab) ? terminal.disconnected(title) : errorMessage;
  return <StatusLine error={error} text={statusMessage ?? (loading ? loadingDirectory : hint)} />;
});

/** In a text field the keys paste text. */
function isPasteShortcut(event: KeyboardEvent): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey, target } = event;
  const inField = target instanceof Element && target.matches('input, :read-write');
  return (ctrlKey || metaKey) && !altKey && !shiftKey && meantKey(event) === 'v' && !inField;
}
