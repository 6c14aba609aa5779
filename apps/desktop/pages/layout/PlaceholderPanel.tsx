/*
 * Shows a panel header with the kind's tabs, or just its name when no tabs are passed, above an
 * empty state with the same name. The remaining props, `actions` among them, go on to the header
 * unchanged.
 */
import { PanelsTopLeft } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { PanelHeader } from './frame/PanelHeader.tsx';
import type { PanelRendererProps } from './frame/PanelRendererProps.ts';
import type { PanelTab } from './frame/PanelTab.tsx';
import { PanelTabBar } from './frame/PanelTabBar.tsx';
import { panelKindLabel } from './frame/panelKindLabel.ts';
import type { PanelKind } from './tree/LayoutTree.ts';
import { isClosableKind } from './WorkspaceActions.ts';

interface PlaceholderPanelProps extends PanelRendererProps {
  kind: PanelKind;
  tabs?: readonly PanelTab[];
  actions?: ReactNode;
}

/** The header of a kind whose view is not built yet, over an empty body. */
export const PlaceholderPanel = observer(function PlaceholderPanel(props: PlaceholderPanelProps) {
  const { store, kind, tabs, onRequestCloseTabs } = props;
  const name = panelKindLabel(store.i18n.t, kind);
  // Chat and terminal tabs can be closed, other kinds cannot. The undefined value must come after
  // the spread props in the tab bar, or the handler from the props would win.
  const onClose = isClosableKind(kind) ? onRequestCloseTabs : undefined;
  return (
    <>
      <PanelHeader {...props}>
        {tabs ? <PanelTabBar {...props} tabs={tabs} onRequestCloseTabs={onClose} /> : name}
      </PanelHeader>
      <EmptyState icon={PanelsTopLeft}>{name}</EmptyState>
    </>
  );
});
