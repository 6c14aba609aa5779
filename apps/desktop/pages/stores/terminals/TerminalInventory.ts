import { getTerminalConnectionCapabilities } from '@tovrel/shared/terminals/terminalConnections.ts';
import { resolveUniqueTerminalTitle } from '@tovrel/shared/terminals/terminalTitles.ts';
import { makeAutoObservable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { WindowingTerminalTabSnapshot } from '../windows/terminalTabSnapshots.ts';
import { outlineConfig, type TerminalTab } from './TerminalTab.ts';

/** The records of all of the host's tabs, whether this window shows them or not. */
export class TerminalInventory {
  terminalTabs: readonly TerminalTab[] = [];
  /** Until this is set, panels keep the tabs that the stored layout gives them. */
  terminalTabsHydrated = false;
  activeTerminalId: string | null = null;
  /** The tab that the user has just picked: it takes the keys as it is shown. */
  pickedTerminalId: string | null = null;

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  get activeTerminal(): TerminalTab | null {
    return this.getTerminalTab(this.activeTerminalId);
  }

  get fileSystemTabs(): TerminalTab[] {
    return this.terminalTabs.filter((tab) => tab.capabilities.supportsFilesystem);
  }

  get monitorTabs(): TerminalTab[] {
    return this.terminalTabs.filter((tab) => tab.capabilities.supportsMonitor);
  }

  getTerminalTab(id: string | null | undefined): TerminalTab | null {
    return this.terminalTabs.find((tab) => tab.id === id) ?? null;
  }

  supportsFilesystemForTabId(id: string): boolean {
    return this.getTerminalTab(id)?.capabilities.supportsFilesystem ?? false;
  }

  /** The tab that paths of this machine belong to. */
  getPreferredLocalTerminalId(): string | null {
    return (
      [this.activeTerminal, ...this.terminalTabs].find((tab) => tab?.config.type === 'local')?.id ?? null
    );
  }

  /** The tab, or in the place of one that has ended another one of its machine. */
  findTabOn(machine: string | undefined, terminalId: string): string {
    const isUsable = (tab: TerminalTab | null) => tab !== null && tab.runtimeState !== 'exited';
    if (!machine || isUsable(this.getTerminalTab(terminalId))) return terminalId;
    const other = this.terminalTabs.find((tab) => tab.monitorIdentity === machine && isUsable(tab));
    return other?.id ?? terminalId;
  }

  getUniqueTerminalTitle(base: string, { excludeTabId }: { excludeTabId?: string } = {}): string {
    const titles = this.terminalTabs.filter(({ id }) => id !== excludeTabId).map(({ title }) => title);
    return resolveUniqueTerminalTitle(base, titles);
  }

  setActiveTerminal(id: string): void {
    this.activeTerminalId = id;
  }

  pickTerminal(id: string | null): void {
    this.pickedTerminalId = id;
  }

  /** When the active tab is not among `tabs`, the one at `heirIndex` takes over, or the last. */
  replace(tabs: readonly TerminalTab[], heirIndex = 0): void {
    this.terminalTabs = tabs;
    this.terminalTabsHydrated = true;
    this.activeTerminalId = (this.activeTerminal ?? tabs[heirIndex] ?? tabs.at(-1))?.id ?? null;
  }

  patch(id: string, fields: Partial<TerminalTab>): void {
    this.terminalTabs = this.terminalTabs.map((tab) => (tab.id === id ? { ...tab, ...fields } : tab));
  }

  /** Takes in a tab that another window handed over; the host's next list brings the record up to date. */
  upsertTransferredTerminalTab({ id, ...snapshot }: WindowingTerminalTabSnapshot): void {
    const title = this.getUniqueTerminalTitle(snapshot.title.trim() || id, { excludeTabId: id });
    const old = this.getTerminalTab(id);
    const tab: TerminalTab = {
      ...snapshot,
      id,
      title,
      // The host lays a window's configuration over its own: a jump host without its password must not get there.
      config: { ...old?.config, ...outlineConfig({ ...snapshot.config, title }) },
      capabilities: getTerminalConnectionCapabilities(snapshot.config.type),
    };
    // A snapshot says nothing about the machine, so what the host has said of it stays.
    if (old) this.patch(id, tab);
    else this.terminalTabs = [...this.terminalTabs, tab];
    this.activeTerminalId ??= id;
  }
}
