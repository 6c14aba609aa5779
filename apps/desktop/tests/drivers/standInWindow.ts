import type { TestContext } from 'node:test';
import type { DesktopTerminal } from '@tovrel/shared/desktop/terminal.ts';
import { StandInHost } from '@tovrel/testing/desktop/StandInHost.ts';
import type { PanelKind } from '../../pages/layout/tree/LayoutTree.ts';
import { toastStore } from '../../pages/shell/state/toastStore.ts';
import { AppStore } from '../../pages/stores/AppStore.ts';

/** Gives this process the few globals of a page that the stores use, with a stand-in behind the bridge. */
export function standInPage(t: TestContext) {
  const host = new StandInHost();
  const colors = new Map<string, string>();
  const shared = memoryStorage();
  const style = { setProperty: colors.set.bind(colors), removeProperty: colors.delete.bind(colors) };
  const logged: string[] = [];
  t.mock.timers.enable({ apis: ['setTimeout'] });
  for (const level of ['warn', 'error'] as const)
    t.mock.method(console, level, (line: string) => logged.push(line));
  for (const { id } of toastStore.items) toastStore.dismiss(id);
  setGlobals({
    korvash: host.bridge(),
    document: { documentElement: { style } },
    localStorage: shared,
  });

  /** The store of a new window with this page query. */
  const newWindow = (search = '') => {
    setGlobals({ location: { search }, sessionStorage: memoryStorage() });
    return new AppStore();
  };
  const started = async (store = newWindow()) => {
    await store.bootstrap();
    await host.settled();
    return store;
  };
  return { host, colors, shared, logged, newWindow, started };
}

export function listedTab(id: string, fields: Partial<DesktopTerminal> = {}): DesktopTerminal {
  return { id, title: id, type: 'local', cols: 100, rows: 30, runtimeState: 'ready', ...fields };
}

/** A stored layout of panels side by side, each named after its kind, with these tabs. */
export function storedPanels(panels: Partial<Record<PanelKind, string[]>>) {
  const entries = Object.entries(panels);
  const children = entries.map(([kind]) => ({
    type: 'panel',
    id: `node-${kind}`,
    panel: { id: kind, kind },
  }));
  const sizes = children.map(() => 100 / children.length);
  const root =
    children.length === 1
      ? children[0]
      : { type: 'split', id: 'root', direction: 'horizontal', children, sizes };
  const panelTabs = Object.fromEntries(
    entries.map(([kind, tabIds]) => [kind, { tabIds, activeTabId: tabIds.at(-1) }]),
  );
  return { layout: { v2: { schemaVersion: 2, root, panelTabs } } };
}

function setGlobals(globals: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(globals)) {
    Object.defineProperty(globalThis, name, { value, configurable: true, writable: true });
  }
}

function memoryStorage() {
  const texts = new Map<string, string>();
  return {
    texts,
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: texts.set.bind(texts),
    removeItem: texts.delete.bind(texts),
  };
}
