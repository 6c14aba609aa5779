import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { compareShallow, makeAutoObservable, observable, reaction } from 'mobx';
import { log } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { TabVisibility } from '../terminals/TabVisibility.ts';
import type { TerminalInventory } from '../terminals/TerminalInventory.ts';
import type { TerminalTab } from '../terminals/TerminalTab.ts';
import type { Overlays } from '../windows/Overlays.ts';
import { HostHolds } from './HostHolds.ts';
import { normalizeMonitorEnabledSources, resolveMonitorSourceKey } from './monitorSources.ts';
import { type TerminalMonitorState, withSnapshot } from './TerminalMonitorState.ts';

const MONITOR_POLL_INTERVAL_MS = 3500;

/** Has the host sample the machines that this window's monitor panels or its dashboard show, and keeps what it sends. */
export class MonitorSessions {
  /** Only of tabs that are shown so. */
  readonly monitorStateByTerminalId = observable.map<string, TerminalMonitorState>({}, { deep: false });
  monitorEnabledSources: readonly string[] = [];
  /** Switched off in this window: not switched on again by being shown. */
  readonly #optedOutSources = new Set<string>();
  readonly #subscriptions = new HostHolds(
    (id) => korvash.monitor.subscribe(id),
    (id) => korvash.monitor.unsubscribe(id),
  );
  readonly #sessions = new HostHolds(
    (id) => korvash.monitor.start(id, MONITOR_POLL_INTERVAL_MS),
    (id) => korvash.monitor.stop(id),
  );
  readonly #inventory: TerminalInventory;
  readonly #visibility: TabVisibility;
  readonly #overlays: Overlays;
  #isListening = false;

  constructor(inventory: TerminalInventory, visibility: TabVisibility, overlays: Overlays) {
    this.#inventory = inventory;
    this.#visibility = visibility;
    this.#overlays = overlays;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** Begins the work, from the stored sources; before this nothing is asked of the host. */
  ensureMonitorListener(storedSources: readonly unknown[] = []): void {
    if (this.#isListening) return;
    this.#isListening = true;
    this.monitorEnabledSources = normalizeMonitorEnabledSources(storedSources);
    korvash.monitor.onSnapshot(this.applyMonitorSnapshot);
    // A monitor panel that was just added must not wait for the next change of a tab.
    reaction(this.getAssignedMonitorTabIds, this.syncMonitorSessions, { equals: compareShallow });
  }

  getMonitorTerminalState(terminalId: string): TerminalMonitorState | null {
    return this.monitorStateByTerminalId.get(terminalId) ?? null;
  }

  isMonitorSourceEnabled(terminalId: string): boolean {
    const key = this.#sourceOf(terminalId);
    return key !== null && this.monitorEnabledSources.includes(key);
  }

  setMonitorEnabled(terminalId: string, enabled: boolean): void {
    const key = this.#sourceOf(terminalId);
    if (key === null) return;
    this.#optedOutSources[enabled ? 'delete' : 'add'](key);
    const sources = this.monitorEnabledSources;
    this.#setSources(enabled ? [...sources, key] : sources.filter((other) => other !== key));
    this.syncMonitorSessions();
  }

  /** The host has named the tab's machine: what was chosen under the tab's provisional key holds for that name. */
  adoptMonitorIdentity(terminalId: string, identity: string): void {
    const oldKey = this.#sourceOf(terminalId);
    if (oldKey === null || oldKey === identity) return;
    if (this.#optedOutSources.has(oldKey)) this.#optedOutSources.add(identity);
    this.#setSources(this.monitorEnabledSources.map((key) => (key === oldKey ? identity : key)));
  }

  getAssignedMonitorTabIds(): string[] {
    return this.#assignedTabs().map(({ id }) => id);
  }

  syncMonitorSessions(): void {
    if (!this.#isListening) return;
    const assigned = this.#assignedTabs();
    // A source that is off stays subscribed: the panel shows the samples that other windows cause.
    this.#subscriptions.holdOnly(assigned.map(({ id }) => id));
    for (const id of [...this.monitorStateByTerminalId.keys()]) {
      if (!this.#subscriptions.has(id)) this.monitorStateByTerminalId.delete(id);
    }
    for (const { id, runtimeState } of assigned) {
      const state = this.monitorStateByTerminalId.get(id);
      // Why a sample failed over the connection before says nothing about the next one.
      if (state?.lastError && runtimeState !== 'ready')
        this.monitorStateByTerminalId.set(id, { ...state, lastError: null });
    }
    const machines = Map.groupBy(assigned, resolveMonitorSourceKey);
    const wanted = [...machines.keys()].filter((key) => !this.#optedOutSources.has(key));
    this.#setSources([...this.monitorEnabledSources, ...wanted]);
    const enabled = [...machines].filter(([key]) => this.monitorEnabledSources.includes(key));
    this.#sessions.holdOnly(enabled.flatMap(([key, tabs]) => this.#startOrder(key, tabs)));
  }

  applyMonitorSnapshot(snapshot: ResourceMonitorSnapshot): void {
    const id = snapshot.terminalId;
    if (!this.#subscriptions.has(id)) return;
    this.monitorStateByTerminalId.set(id, withSnapshot(snapshot, this.monitorStateByTerminalId.get(id)));
  }

  /** The host samples a machine through the tab that was started first, so that must be a ready one. */
  #startOrder(key: string, tabs: TerminalTab[]): string[] {
    const ready = [...tabs, ...this.#inventory.monitorTabs].find(
      (tab) => tab.runtimeState === 'ready' && resolveMonitorSourceKey(tab) === key,
    );
    return ready ? [ready, ...tabs].map(({ id }) => id) : [];
  }

  #assignedTabs(): TerminalTab[] {
    if (this.#overlays.view === 'dashboard') return this.#inventory.monitorTabs;
    return this.#visibility
      .collectAssignedTabsByKind()
      .monitor.filter((id) => !this.#visibility.isSuppressed('monitor', id))
      .flatMap((id) => this.#inventory.monitorTabs.find((tab) => tab.id === id) ?? []);
  }

  #sourceOf(terminalId: string): string | null {
    const tab = this.#inventory.getTerminalTab(terminalId);
    return tab && resolveMonitorSourceKey(tab);
  }

  #setSources(sources: readonly string[]): void {
    const monitorEnabledSources = normalizeMonitorEnabledSources(sources);
    if (compareShallow(monitorEnabledSources, this.monitorEnabledSources)) return;
    this.monitorEnabledSources = monitorEnabledSources;
    log.inBackground('Storing the monitored sources', korvash.uiSettings.set({ monitorEnabledSources }));
  }
}
