/*
 * Draws a list of either the window's terminal tabs or its chats inside one panel of the layout.
 * The chosen mode is local state, handed to the add control and to the rows, which look up what
 * differs between the two kinds in LIST_MODES. The rows are computed from the store by
 * buildListPanelRows, and a row then reads its own title and state by id. Clicks go back into the
 * layout store: they make a tab active in the panel that shows it, or pass through openTab to find
 * it a place.
 */
import { Plus, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { ListRow } from '../../shell/kit/ListRow.tsx';
import { Toolbar } from '../../shell/kit/Toolbar.tsx';
import { tabAttributes } from '../frame/dragAttributes.ts';
import { PanelHeader } from '../frame/PanelHeader.tsx';
import type { PanelRendererProps } from '../frame/PanelRendererProps.ts';
import { panelKindLabel } from '../frame/panelKindLabel.ts';
import { TerminalAddButton } from '../frame/TerminalAddButton.tsx';
import { unlessDoubleClick } from '../frame/unlessDoubleClick.ts';
import { PANEL_KIND_ADAPTERS } from '../store/panelKindAdapters.ts';
import { bindingOf } from '../tree/tabBindings.ts';
import { buildListPanelRows } from './buildListPanelRows.ts';
import { LIST_MODES, type ListMode } from './listModes.tsx';
import './ListPanel.css';

interface ListProps {
  panel: PanelRendererProps;
  mode: ListMode;
}

/** Every terminal tab and every chat of the window, whether a panel shows it or not. */
export const ListPanel = observer(function ListPanel(panel: PanelRendererProps) {
  const { store } = panel;
  const { t } = store.i18n;
  // The mode is not stored anywhere else, so a list panel that is mounted anew starts with
  // terminals.
  const [mode, setMode] = useState<ListMode>('terminal');
  return (
    <div className="list-panel">
      <PanelHeader {...panel} kind="listPanel">
        {t.layout.listPanelKind}
      </PanelHeader>
      <Toolbar className="list-panel__bar">
        <div role="tablist" aria-label={t.layout.listPanelKind} className="list-panel__modes">
          {(['terminal', 'chat'] as const).map((kind) => (
            <Button
              key={kind}
              role="tab"
              variant="ghost"
              size="sm"
              icon={LIST_MODES[kind].icon}
              title={panelKindLabel(t, kind)}
              aria-selected={kind === mode}
              onClick={() => setMode(kind)}
            >
              <span className="list-panel__mode-text tabular">
                {panelKindLabel(t, kind)} {store.getOwnedTabIds(kind).length}
              </span>
            </Button>
          ))}
        </div>
        <AddControl panel={panel} mode={mode} />
      </Toolbar>
      <Rows panel={panel} mode={mode} />
    </div>
  );
});

/**
 * The two kinds differ in when the new id is known: createSession returns a chat's id at once, so
 * openTab can place it in the same click, while a terminal's id arrives later through
 * onTabCreated.
 */
const AddControl = observer(function AddControl({ panel, mode }: ListProps) {
  const { store } = panel;
  const texts = store.i18n.t.layout;
  if (mode === 'chat') {
    const addChat = () => openTab(panel, 'chat', store.chat.createSession());
    return <IconButton icon={Plus} label={texts.addChatSession} onClick={addChat} />;
  }
  // Without a terminal panel there is no primary id, and onTabCreated then leaves the layout
  // alone.
  const primaryId = store.layout.getPrimaryPanelId('terminal');
  return (
    <TerminalAddButton
      store={store}
      title={texts.addTerminalTab}
      targetPanelId={primaryId}
      ensurePanelOnCreate={false}
      createSshInBackground
      onTabCreated={(tabId) => primaryId && store.layout.setPanelActiveTab(primaryId, tabId)}
    />
  );
});

const Rows = observer(function Rows({ panel, mode }: ListProps) {
  const { store } = panel;
  const { icon, emptyKey, sources } = LIST_MODES[mode];
  // Tabs for which isClosing holds are dropped here, so a row can vanish while the store still has
  // its tab. The order of the panels matters too: a host's index in this array becomes the panel
  // number in the row's tooltip.
  const rows = buildListPanelRows({
    sources: sources(store),
    visibleTabIds: store.getOwnedTabIds(mode).filter((id) => !panel.isClosing(id)),
    panels: store.layout
      .getPanelIdsByKind(mode)
      .map((panelId) => ({ panelId, ...bindingOf(store.layout, panelId) })),
    globalActiveTabId: PANEL_KIND_ADAPTERS[mode].getGlobalActiveTabId(store),
  });
  // This is judged after the filtering, so a mode whose last tabs are all closing shows the empty
  // state already.
  if (rows.length === 0) return <EmptyState icon={icon}>{store.i18n.t.layout[emptyKey]}</EmptyState>;
  return (
    <div className="list-panel__rows">
      {rows.map(({ id, host, active }) => (
        <Row key={id} {...{ panel, mode, id, active }} hostId={host?.panelId} hostIndex={host?.panelIndex} />
      ))}
    </div>
  );
});

interface RowProps extends ListProps {
  id: string;
  active: boolean;
  /**
   * This and hostIndex are undefined together, for a tab that no panel shows. They are passed as
   * plain values because the host object is new on each computation, and would defeat the props
   * comparison by which observer skips unchanged rows.
   */
  hostId: string | undefined;
  hostIndex: number | undefined;
}

/**
 * A click made from the keyboard has a count of 0 and is treated like a single one. With a host,
 * counts 0 and 1 activate the tab and 2 attaches it to that same panel again; without a host, the
 * first click opens it and the second does nothing. For dragging, a tab without a host names the
 * list panel itself as its source.
 */
const Row = observer(function Row({ panel, mode, id, active, hostId, hostIndex }: RowProps) {
  const { store } = panel;
  // Reading the record here and not in Rows lets a new title redraw this row without rebuilding
  // the list. A tab whose record is gone draws nothing.
  const tab = LIST_MODES[mode].describe(store, id);
  if (!tab) return null;
  return (
    <ListRow
      icon={tab.icon}
      label={<span>{tab.title}</span>}
      detail={<span>{tab.subtitle}</span>}
      title={hostIndex === undefined ? tab.title : `${tab.title} · panel ${hostIndex + 1}`}
      trailing={tab.dot}
      selected={active}
      actions={
        <IconButton
          icon={X}
          size="xs"
          label={store.i18n.t.common.close}
          onClick={unlessDoubleClick(() => panel.onRequestCloseTabsByKind(mode, [id]))}
        />
      }
      {...tabAttributes(hostId ?? panel.panelId, mode, id)}
      onClick={({ detail: clicks }) => {
        // The second click of a pair puts a shown tab last in its panel; a tab without one is on its way already.
        if (hostId && clicks < 2) store.layout.setPanelActiveTab(hostId, id);
        else if (hostId || clicks < 2) openTab(panel, mode, id, hostId);
      }}
    />
  );
});

/** In a panel of its kind, which is made when there is none; without room for one, in a window of its own. */
function openTab(panel: PanelRendererProps, kind: ListMode, tabId: string, preferredPanelId?: string): void {
  const { layout } = panel.store;
  // A given panel wins, and ensurePrimaryPanelForKind, which may add a panel to the layout, is
  // then not called at all.
  const panelId = preferredPanelId ?? layout.ensurePrimaryPanelForKind(kind);
  if (panelId) layout.attachTabToPanel(kind, tabId, panelId);
  else panel.onRequestOpenTabInDetachedWindow({ tabId, kind, sourcePanelId: panel.panelId });
}
