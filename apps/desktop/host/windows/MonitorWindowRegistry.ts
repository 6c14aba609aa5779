/*
 * Keeps two separate sets of tabs for each page: those it has the monitor service poll, and those
 * whose samples it wants. `retain` and `release` turn into starts and stops under an owner id made
 * from the page's id, while `publish` hands each sample to the subscribed pages. A page is entered
 * at its first interest and leaves when it is destroyed or a send to it fails, which stops what it
 * still retained.
 */
import type { ResourceMonitorService } from '@tovrel/backend/services/monitor/ResourceMonitorService.ts';
import { MONITOR_SNAPSHOT, type ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { ShellPage } from '../shell/DesktopShell.ts';

export type MonitoringPage = Pick<ShellPage, 'id' | 'destroyed' | 'isDestroyed' | 'send'>;

interface Interests {
  /** Tabs whose machines the page keeps polled. */
  retained: Set<string>;
  /** Tabs whose samples it receives, whoever keeps them coming. */
  subscribed: Set<string>;
}

/** Makes the windows owners and readers of the resource monitor. A page that reloads keeps what it had. */
export class MonitorWindowRegistry {
  readonly #service: Pick<ResourceMonitorService, 'start' | 'stop'>;
  readonly #pages = new Map<MonitoringPage, Interests>();

  constructor(service: Pick<ResourceMonitorService, 'start' | 'stop'>) {
    this.#service = service;
  }

  retain(page: MonitoringPage, terminalId: string, intervalMs?: number): void {
    const id = normalizeTerminalId(terminalId);
    if (!id) return;
    const { retained } = this.#register(page);
    // Retaining is not counted: a repeat neither starts again nor changes the interval, and one
    // `release` ends it.
    if (retained.has(id)) return;
    // Comes before the entry in the set, so that a start that throws leaves no tab marked as
    // retained.
    this.#service.start(id, ownerIdForWindow(page), intervalMs);
    retained.add(id);
  }

  release(page: MonitoringPage, terminalId: string): void {
    const id = normalizeTerminalId(terminalId);
    // `delete` answers true only for a tab that was retained, so each stop has its start.
    if (this.#pages.get(page)?.retained.delete(id)) this.#service.stop(id, ownerIdForWindow(page));
  }

  subscribe(page: MonitoringPage, terminalId: string): void {
    const id = normalizeTerminalId(terminalId);
    // A blank id is never stored, so a sample with a blank id reaches nobody.
    if (id) this.#register(page).subscribed.add(id);
  }

  unsubscribe(page: MonitoringPage, terminalId: string): void {
    this.#pages.get(page)?.subscribed.delete(normalizeTerminalId(terminalId));
  }

  publish(snapshot: ResourceMonitorSnapshot): void {
    const id = normalizeTerminalId(snapshot.terminalId);
    for (const [page, { subscribed }] of this.#pages) {
      try {
        // Removing the current entry while walking a `Map` is allowed and skips no other page.
        if (page.isDestroyed()) this.#unregister(page);
        else if (subscribed.has(id)) page.send(MONITOR_SNAPSHOT, snapshot);
      } catch {
        // A page that cannot be reached is as good as gone.
        this.#unregister(page);
      }
    }
  }

  #register(page: MonitoringPage): Interests {
    // The callback runs only for a page without an entry, so repeated calls do not pile up
    // listeners.
    return this.#pages.getOrInsertComputed(page, () => {
      page.destroyed.add(() => this.#unregister(page));
      return { retained: new Set(), subscribed: new Set() };
    });
  }

  #unregister(page: MonitoringPage): void {
    // A page dropped by `publish` may still report its destruction later; it then has no entry,
    // and nothing is stopped twice.
    for (const id of this.#pages.get(page)?.retained ?? []) this.#service.stop(id, ownerIdForWindow(page));
    this.#pages.delete(page);
  }
}

function normalizeTerminalId(terminalId: string | undefined): string {
  return String(terminalId ?? '').trim();
}

function ownerIdForWindow({ id }: MonitoringPage): string {
  return `window:${id}`;
}
