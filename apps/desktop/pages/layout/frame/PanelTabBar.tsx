/*
 * Chooses how a panel's header shows its tabs and hands the same props to either view. The mode
 * comes from the panel's kind and width, the number of tabs and the user's display setting. An
 * `activeTabId` that is not among the tabs falls back to the first one, and without tabs the value
 * is undefined.
 */
import { observer } from 'mobx-react-lite';
import type { PanelKind } from '../tree/LayoutTree.ts';
import { CompactPanelTabSelect } from './CompactPanelTabSelect.tsx';
import { fromPanelSize } from './fromPanelSize.ts';
import type { PanelRendererProps } from './PanelRendererProps.ts';
import type { PanelTab } from './PanelTab.tsx';
import { PanelTabStrip } from './PanelTabStrip.tsx';
import { panelKindLabel } from './panelKindLabel.ts';
import { resolvePanelTabBarMode } from './resolvePanelTabBarMode.ts';

interface PanelTabBarProps
  extends Pick<PanelRendererProps, 'store' | 'panelId' | 'activeTabId' | 'onSelectTab'> {
  kind: PanelKind;
  tabs: readonly PanelTab[];
  /** Without it the tabs have no close button. */
  onRequestCloseTabs?: PanelRendererProps['onRequestCloseTabs'];
}

/** A panel's tabs in its header: a strip, or a select where the panel is narrow or the user wants it so. */
export const PanelTabBar = observer(function PanelTabBar(props: PanelTabBarProps) {
  const { store, panelId, kind, tabs, activeTabId, onSelectTab, onRequestCloseTabs } = props;
  const { t } = store.i18n;
  // For three chat tabs, with neither mode forced by the setting, 361 px gives the strip and 360
  // the select; moving between 500 and 400 redraws nothing on this account.
  const mode = fromPanelSize(store.layout, panelId, ({ width }) =>
    resolvePanelTabBarMode(kind, width, tabs.length, store.panelTabDisplayMode),
  );
  // These are two component types, so a change of mode mounts the other one afresh and drops local
  // state such as an open menu.
  const Tabs = mode === 'select' ? CompactPanelTabSelect : PanelTabStrip;
  return (
    <Tabs
      panelId={panelId}
      panelKind={kind}
      label={panelKindLabel(t, kind)}
      options={tabs}
      value={(tabs.find(({ value }) => value === activeTabId) ?? tabs.at(0))?.value}
      onChange={onSelectTab}
      onClose={onRequestCloseTabs && ((tabId) => onRequestCloseTabs([tabId]))}
      closeTitle={t.common.close}
    />
  );
});
