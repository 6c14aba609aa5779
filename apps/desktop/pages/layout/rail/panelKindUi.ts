import { Activity, FolderTree, ListTree, type LucideIcon, MessageSquare, SquareTerminal } from 'lucide-react';
import type { AppStore } from '../../stores/AppStore.ts';
import type { PanelKind } from '../tree/LayoutTree.ts';

/** A kind's button in the rail. */
export interface PanelKindUiItem {
  icon: LucideIcon;
  actionKey:
    | 'addChatSession'
    | 'addTerminalTab'
    | 'openFilesystemPanel'
    | 'openMonitorPanel'
    | 'openListPanel';
  /** In the kind's first panel, if there is one. Absent for a kind whose button only shows its panel. */
  createDefaultTab?(store: AppStore): string;
}

/** The rail's buttons. A kind without one is opened from elsewhere. */
export const PANEL_KIND_UI_REGISTRY: Readonly<Record<PanelKind, PanelKindUiItem | undefined>> = {
  chat: {
    icon: MessageSquare,
    actionKey: 'addChatSession',
    createDefaultTab({ chat, layout }) {
      const id = chat.createSession();
      layout.attachTabToPrimaryPanel('chat', id);
      return id;
    },
  },
  terminal: {
    icon: SquareTerminal,
    actionKey: 'addTerminalTab',
    createDefaultTab: (store) => store.createLocalTab(),
  },
  filesystem: { icon: FolderTree, actionKey: 'openFilesystemPanel' },
  fileEditor: undefined,
  monitor: { icon: Activity, actionKey: 'openMonitorPanel' },
  listPanel: { icon: ListTree, actionKey: 'openListPanel' },
};

/** Tabs that have lost their panel get it back first; only the next click opens a new one. */
export function hasHomelessTabs(store: AppStore, kind: PanelKind): boolean {
  return !store.layout.getPrimaryPanelId(kind) && store.getLayoutBindableTabIds(kind).length > 0;
}
