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
  /** Tabs that another window shows count too. Absent for a kind without tabs. */
  getOwnerTabCount?(store: AppStore): number;
  /** Absent for a kind whose button only shows its panel. */
  createDefaultTab?(store: AppStore, panelId: string): void;
}

/** The rail's buttons. A kind without one is opened from elsewhere. */
export const PANEL_KIND_UI_REGISTRY: Readonly<Record<PanelKind, PanelKindUiItem | undefined>> = {
  chat: {
    icon: MessageSquare,
    actionKey: 'addChatSession',
    getOwnerTabCount: (store) => store.chat.sessions.length,
    createDefaultTab: ({ chat, layout }, panelId) =>
      layout.attachTabToPanel('chat', chat.createSession(), panelId),
  },
  terminal: {
    icon: SquareTerminal,
    actionKey: 'addTerminalTab',
    getOwnerTabCount: (store) => store.terminalTabs.length,
    createDefaultTab: (store, panelId) => store.createLocalTab(panelId),
  },
  filesystem: {
    icon: FolderTree,
    actionKey: 'openFilesystemPanel',
    getOwnerTabCount: (store) => store.fileSystemTabs.length,
  },
  fileEditor: undefined,
  monitor: {
    icon: Activity,
    actionKey: 'openMonitorPanel',
    getOwnerTabCount: (store) => store.monitorTabs.length,
  },
  listPanel: { icon: ListTree, actionKey: 'openListPanel' },
};

/** Tabs that have lost their panel get it back first; only the next click opens a new one. */
export function resolveRailClickIntent(store: AppStore, kind: PanelKind): RailClickIntent {
  const item = PANEL_KIND_UI_REGISTRY[kind];
  const hasHomelessTabs = !store.layout.getPrimaryPanelId(kind) && item?.getOwnerTabCount?.(store);
  return item?.createDefaultTab && !hasHomelessTabs ? 'create-new-tab' : 'open-panel-only';
}
