import { Activity, FolderTree, ListTree, type LucideIcon, MessageSquare, SquareTerminal } from 'lucide-react';
import type { AppStore } from '../../stores/AppStore.ts';
import type { PanelKind } from '../tree/LayoutTree.ts';

export type RailClickIntent = 'create-new-tab' | 'open-panel-only';

/** A kind's button in the rail. */
export interface PanelKindUiItem {
  icon: LucideIcon;
  actionKey:
    | 'addChatSession'
    | 'addTerminalTab'
    | 'openFilesystemPanel'
    | 'openMonitorPanel'
    | 'openListPanel';
  /** Absent for a kind whose button only shows its panel. */
  createDefaultTab?(store: AppStore, panelId: string): void;
}

/** The rail's buttons. A kind without one is opened from elsewhere. */
export const PANEL_KIND_UI_REGISTRY: Readonly<Record<PanelKind, PanelKindUiItem | undefined>> = {
  chat: {
    icon: MessageSquare,
    actionKey: 'addChatSession',
    createDefaultTab: ({ chat, layout }, panelId) =>
      layout.attachTabToPanel('chat', chat.createSession(), panelId),
  },
  terminal: {
    icon: SquareTerminal,
    actionKey: 'addTerminalTab',
    createDefaultTab: (store, panelId) => store.createLocalTab(panelId),
  },
  filesystem: { icon: FolderTree, actionKey: 'openFilesystemPanel' },
  fileEditor: undefined,
  monitor: { icon: Activity, actionKey: 'openMonitorPanel' },
  listPanel: { icon: ListTree, actionKey: 'openListPanel' },
};

/** Tabs that have lost their panel get it back first; only the next click opens a new one. */
export function resolveRailClickIntent(store: AppStore, kind: PanelKind): RailClickIntent {
  const hasHomelessTabs =
    !store.layout.getPrimaryPanelId(kind) && store.getLayoutBindableTabIds(kind).length > 0;
  const createsTabs = PANEL_KIND_UI_REGISTRY[kind]?.createDefaultTab !== undefined;
  return createsTabs && !hasHomelessTabs ? 'create-new-tab' : 'open-panel-only';
}
