import { EllipsisVertical, Sparkles, SquareTerminal } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type KeyboardEvent, useDeferredValue, useEffect, useRef, useState } from 'react';
import { PanelHeader } from '../layout/frame/PanelHeader.tsx';
import type { PanelRendererProps } from '../layout/frame/PanelRendererProps.ts';
import { PanelTabBar } from '../layout/frame/PanelTabBar.tsx';
import { TerminalAddButton } from '../layout/frame/TerminalAddButton.tsx';
import { resolveTerminalTabIcon } from '../layout/frame/terminalTabLook.tsx';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { MenuItem } from '../shell/kit/Menu.tsx';
import { MenuButton } from '../shell/kit/MenuButton.tsx';
import { meantKey } from '../shell/meantKey.ts';
import { PanelFindBar } from '../shell/PanelFindBar.tsx';
import { findResultLabel, usePanelFind } from '../shell/usePanelFind.ts';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { BroadcastMark } from './BroadcastBar.tsx';
import { isForFullScreenProgram } from './isForFullScreenProgram.ts';
import { runtimePool } from './runtime/runtimePool.ts';
import { TerminalTabMark } from './TerminalTabMark.tsx';
import { TerminalView, type TerminalViewHandle } from './TerminalView.tsx';
import { NO_SEARCH_RESULTS } from './terminalSearch.ts';
import './TerminalPanel.css';

interface TerminalPanelProps extends PanelRendererProps {
  tabs: readonly TerminalTab[];
}

/** Every tab has a mounted view, so that a switch shows a screen that is up to date. */
export const TerminalPanel = observer(function TerminalPanel({ tabs, ...panel }: TerminalPanelProps) {
  const { store, panelId, activeTabId } = panel;
  const { t } = store.i18n;
  const activeId = (tabs.find(({ id }) => id === activeTabId) ?? tabs.at(0))?.id ?? '';
  // Of the tabs that a panel begins with, the shown one is drawn first: there may be fifty behind it.
  const hasDrawn = useDeferredValue(tabs.length > 0, false);
  const mounted = hasDrawn ? tabs : tabs.filter(({ id }) => id === activeId);
  const [views] = useState(() => new Map<string, TerminalViewHandle>());
  const [{ resultCount, resultIndex }, setResults] = useState(NO_SEARCH_RESULTS);
  const hasNewWindow = useRef(store.isDetachedWindow);
  const find = usePanelFind();
  const query = find.query.trim();
  const theme = store.terminalWidgetTheme;
  const isPicked = activeId !== '' && store.pickedTerminalId === activeId;

  useEffect(() => {
    if (!find.isOpen) return;
    setResults(NO_SEARCH_RESULTS);
    views.get(activeId)?.setSearchQuery(query);
  }, [views, find.isOpen, activeId, query, theme]);

  // The keys follow a tab that the user picks or gives a window of its own, and never one that comes forward by itself.
  useEffect(() => {
    if (!activeId) return;
    const isOnlyChoice = hasNewWindow.current && document.activeElement === document.body;
    hasNewWindow.current = false;
    if (!isPicked && !isOnlyChoice) return;
    runtimePool.get(activeId)?.focus();
    store.pickTerminal(null);
  }, [store, isPicked, activeId]);

  const findOnShortcut = (event: KeyboardEvent) => {
    // No program ever sees Shift with a control key, so this way out of a terminal is always open.
    if (event.ctrlKey && event.shiftKey && meantKey(event) === 'f') {
      event.preventDefault();
      event.stopPropagation();
      find.open();
    } else if (!isForFullScreenProgram(event, runtimePool.get(activeId)?.term)) find.onKeyDownCapture(event);
  };
  const closeFind = () => {
    find.close();
    for (const view of views.values()) view.clearSearch();
  };
  const panelTabs = tabs.map((tab) => {
    const Icon = resolveTerminalTabIcon(tab.config.type);
    const trailing = (
      <>
        <BroadcastMark store={store} terminalId={tab.id} />
        <TerminalTabMark tab={tab} onRetry={store.reconnectTerminal} />
      </>
    );
    return { value: tab.id, label: tab.title, leading: <Icon />, trailing };
  });
  const actions = (
    <>
      <TerminalAddButton store={store} targetPanelId={panelId} title={t.terminal.newTab} />
      <MenuButton icon={EllipsisVertical} label={t.common.showMore}>
        <MenuItem
          icon={Sparkles}
          disabled={!activeId}
          onSelect={() => views.get(activeId)?.openCommandDraft()}
        >
          {t.terminal.commandDraftTitle}
        </MenuItem>
      </MenuButton>
    </>
  );

  return (
    <div className="terminal-panel" onKeyDownCapture={findOnShortcut}>
      <PanelHeader {...panel} kind="terminal" actions={actions}>
        <PanelTabBar {...panel} kind="terminal" tabs={panelTabs} />
      </PanelHeader>
      <div className="terminal-panel__body">
        {find.isOpen && (
          <PanelFindBar
            inputRef={find.inputRef}
            value={find.query}
            placeholder={t.terminal.searchPlaceholder}
            resultLabel={findResultLabel(t, query, resultIndex, resultCount)}
            disableNavigation={resultCount <= 0}
            onChange={find.setQuery}
            onNext={() => views.get(activeId)?.findNext(query)}
            onPrevious={() => views.get(activeId)?.findPrevious(query)}
            onClose={closeFind}
          />
        )}
        {tabs.length === 0 && <EmptyState icon={SquareTerminal}>{t.terminal.none}</EmptyState>}
        {mounted.map((tab) => (
          <TerminalView
            key={tab.id}
            store={store}
            tab={tab}
            isActive={tab.id === activeId}
            handles={views}
            onSearchResultsChange={setResults}
          />
        ))}
      </div>
    </div>
  );
});
