import type { PanelKind } from '../tree/LayoutTree.ts';
import type { LayoutOwner } from './LayoutOwner.ts';

/** How the layout reads and writes one kind's tabs in the root store. */
export interface PanelKindAdapter {
  /** Until this is true, a tab that the inventory lacks may still come: nothing is dropped. */
  isOwnerInventoryHydrated(owner: LayoutOwner): boolean;
  getGlobalActiveTabId(owner: LayoutOwner): string | null;
  setGlobalActiveTab(owner: LayoutOwner, tabId: string): void;
}

const terminal: PanelKindAdapter = {
  isOwnerInventoryHydrated: (owner) => owner.terminalTabsHydrated,
  getGlobalActiveTabId: (owner) => owner.activeTerminalId || null,
  setGlobalActiveTab: (owner, tabId) => owner.setActiveTerminal(tabId),
};

/** File and monitor panels show those terminal tabs that can do it, and share the one active terminal. */
function overTerminals(capableTabs: 'fileSystemTabs' | 'monitorTabs'): PanelKindAdapter {
  return {
    ...terminal,
    getGlobalActiveTabId(owner) {
      const tabs = owner[capableTabs];
      return (tabs.find(({ id }) => id === owner.activeTerminalId) ?? tabs.at(0))?.id ?? null;
    },
  };
}

const withoutTabs: PanelKindAdapter = {
  isOwnerInventoryHydrated: () => true,
  getGlobalActiveTabId: () => null,
  setGlobalActiveTab() {},
};

export const PANEL_KIND_ADAPTERS: Readonly<Record<PanelKind, PanelKindAdapter>> = {
  terminal,
  chat: {
    isOwnerInventoryHydrated: ({ chat }) => chat.sessionInventoryHydrated,
    getGlobalActiveTabId: ({ chat }) => chat.activeSessionId || null,
    setGlobalActiveTab: ({ chat }, tabId) => chat.setActiveSession(tabId),
  },
  filesystem: overTerminals('fileSystemTabs'),
  fileEditor: withoutTabs,
  monitor: overTerminals('monitorTabs'),
  listPanel: withoutTabs,
};

/** The order of every walk over all kinds. */
export const PANEL_KIND_LIST = Object.keys(PANEL_KIND_ADAPTERS) as readonly PanelKind[];

/** The tabs that panels of the kind may show in this window; null while that is not known. */
export function getKnownInventory(owner: LayoutOwner, kind: PanelKind): readonly string[] | null {
  return PANEL_KIND_ADAPTERS[kind].isOwnerInventoryHydrated(owner)
    ? owner.getLayoutBindableTabIds(kind)
    : null;
}
