import type { LayoutSettings } from '@tovrel/shared/settings/settings.ts';
import type { PanelKind } from '../tree/LayoutTree.ts';

/** What the layout needs of the window's root store, which owns the tabs and the settings. */
export interface LayoutOwner {
  readonly settings: { readonly layout: LayoutSettings } | null;
  /** Notes an entry that has been written. */
  applyLayoutSettings(layout: Partial<LayoutSettings>): void;
  shouldPersistLayout(): boolean;

  readonly terminalTabsHydrated: boolean;
  readonly activeTerminalId: string | null;
  readonly fileSystemTabs: readonly { id: string }[];
  readonly monitorTabs: readonly { id: string }[];
  setActiveTerminal(tabId: string): void;
  /** The keys follow the tab. */
  pickTerminal(tabId: string): void;
  readonly chat: {
    readonly sessionInventoryHydrated: boolean;
    readonly activeSessionId: string | null;
    setActiveSession(sessionId: string): void;
  };

  getLayoutBindableTabIds(kind: PanelKind): readonly string[];
  showTabsInLayout(kind: PanelKind, tabIds: readonly string[]): void;
  materializeTransferredTabs(kind: PanelKind, tabIds: readonly string[]): string[];
  hydrateTransferredTabs(kind: PanelKind, tabIds: readonly string[]): unknown;
  /** Asks the user where something would be lost. */
  canClosePanel(kind: PanelKind): Promise<boolean>;
  onPanelRemoved(kind: PanelKind): void;
}
