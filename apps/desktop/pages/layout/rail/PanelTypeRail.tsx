/*
 * Draws the rail's buttons from PANEL_KIND_ORDER and the registry, with the saved layouts below
 * them. A click on a kind makes sure that it has a panel, creates a default tab where one is
 * wanted, and then focuses the panel. Where the layout yields no panel, the kind or its new tab
 * goes to a detached window instead, except for the list, which only gives a message.
 */
import { observer } from 'mobx-react-lite';
import { toastStore } from '../../shell/state/toastStore.ts';
import { panelKindLabel } from '../frame/panelKindLabel.ts';
import { PANEL_KIND_ORDER, type PanelKind, supportsTabs } from '../tree/LayoutTree.ts';
import type { Workspace } from '../Workspace.ts';
import { LayoutSlotRailControls } from './LayoutSlotRailControls.tsx';
import { hasHomelessTabs, PANEL_KIND_UI_REGISTRY, type PanelKindUiItem } from './panelKindUi.ts';
import './rail.css';

/** The column at the main window's left edge: a button for each kind of panel, and the saved layouts. */
export function PanelTypeRail({ workspace }: { workspace: Workspace }) {
  return (
    <div className="rail">
      <div className="rail__group">
        {PANEL_KIND_ORDER.map((kind) => {
          const item = PANEL_KIND_UI_REGISTRY[kind];
          // A kind whose registry entry is undefined, such as fileEditor, gets no button.
          return item && <KindButton key={kind} kind={kind} item={item} workspace={workspace} />;
        })}
      </div>
      <LayoutSlotRailControls store={workspace.store} />
    </div>
  );
}

const KindButton = observer(function KindButton({
  kind,
  item,
  workspace,
}: {
  kind: PanelKind;
  item: PanelKindUiItem;
  workspace: Workspace;
}) {
  const { store, windows } = workspace;
  const { icon: Icon, actionKey, createDefaultTab } = item;
  const { t } = store.i18n;
  const label = `${panelKindLabel(t, kind)} · ${t.layout[actionKey]}`;
  // Undefined means a kind without tabs, shown as "-" and without a description; a kind that
  // merely has none open shows 0.
  const count = supportsTabs(kind) ? store.getOwnedTabIds(kind).length : undefined;
  const onClick = () => {
    // This has to be asked before ensurePrimaryPanelForKind: tabs count as homeless only while the
    // kind has no panel, so afterwards the answer would be no, and an unwanted extra tab would be
    // created. The tab itself is created after that call, so that it finds the new panel in place.
    const isNewTabWanted = createDefaultTab && !hasHomelessTabs(store, kind);
    const panelId = store.layout.ensurePrimaryPanelForKind(kind);
    const tabId = isNewTabWanted && createDefaultTab(store);
    if (panelId) store.layout.setFocusedPanel(panelId);
    else if (kind === 'listPanel') toastStore.push({ message: t.layout.noRoomForList });
    else if (tabId) windows.requestDetachTabToWindow({ kind, tabId });
    else windows.requestOpenKindInDetachedWindow(kind);
  };
  return (
    <button
      type="button"
      className="rail__kind tabular"
      title={label}
      aria-label={label}
      aria-description={count?.toString()}
      data-count={count ?? '-'}
      data-absent={!store.layout.getPrimaryPanelId(kind) || undefined}
      onClick={onClick}
    >
      <Icon />
    </button>
  );
});
