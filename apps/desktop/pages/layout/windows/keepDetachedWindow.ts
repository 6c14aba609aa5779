import { autorun, compareShallow, reaction, when } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import type { TabIdsByKind } from '../../stores/terminals/TabVisibility.ts';
import {
  hasOwnDetachedWindowState,
  readDetachedWindowState,
  syncDetachedWindowState,
} from '../../stores/windows/detachedWindowState.ts';
import { collectWindowingTerminalTabSnapshots } from '../../stores/windows/terminalTabSnapshots.ts';
import { WINDOW_CONTEXT } from '../../stores/windows/windowContext.ts';
import { PANEL_KIND_ORDER, type PanelKind, supportsTabs, type TabKind, unique } from '../tree/LayoutTree.ts';
import { buildLayoutTree } from '../tree/storedLayoutTree.ts';
import { collectTabIds } from '../tree/tabBindings.ts';
import { MAIN_WINDOW_ADDRESS, type WindowLink } from './WindowLink.ts';

/** Typing in the editor gives one copy, this long after the last key. */
const SNAPSHOT_DELAY_MS = 120;

/** The life of a detached window: a copy of its state for a reload, and the return of its tabs when it closes. */
export function keepDetachedWindow(store: AppStore, link: WindowLink, signal: AbortSignal): void {
  const { detachedStateToken: token, sourceClientId } = WINDOW_CONTEXT;
  if (!token || !sourceClientId) return;
  const { layout, fileEditor } = store;

  const syncSnapshot = () => {
    // Before that the tree is the default one, and would replace what the window was handed.
    if (!layout.isReady) return;
    const { terminal, filesystem, monitor } = store.collectAssignedTabsByKind();
    syncDetachedWindowState(token, {
      sourceClientId,
      layoutTree: layout.tree,
      createdAt: Date.now(),
      fileEditorSnapshot: fileEditor.captureSnapshot(),
      terminalTabs: collectWindowingTerminalTabSnapshots(store, [...terminal, ...filesystem, ...monitor]),
    });
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  reaction(
    () => [layout.tree, fileEditor.captureSnapshot()],
    () => {
      clearTimeout(timer);
      timer = setTimeout(syncSnapshot, SNAPSHOT_DELAY_MS);
    },
    { signal },
  );

  // The tabs of a panel that was closed here stand in no panel, and must go home all the same.
  const kindsEverShown = new Set<PanelKind>();
  autorun(
    () => {
      if (layout.isReady) for (const { kind } of layout.panels) kindsEverShown.add(kind);
    },
    { signal },
  );
  const listHeldTabs = (): TabIdsByKind => {
    const tree = layout.isReady
      ? layout.tree
      : buildLayoutTree({ v2: readDetachedWindowState(token)?.layoutTree });
    const held = (kind: TabKind) =>
      unique([
        ...collectTabIds(tree, kind),
        ...(kindsEverShown.has(kind) ? store.getLayoutBindableTabIds(kind) : []),
      ]);
    return {
      chat: held('chat'),
      terminal: held('terminal'),
      filesystem: held('filesystem'),
      monitor: held('monitor'),
    };
  };

  // Just the tabs that go home at the end: one that is claimed and never returned would show nowhere.
  const claimTabs = () => {
    const held = listHeldTabs();
    for (const kind of PANEL_KIND_ORDER.filter(supportsTabs)) {
      for (const tabId of held[kind]) link.reportTabMoved(MAIN_WINDOW_ADDRESS, kind, tabId);
    }
  };
  // The main window hears from the host of a terminal that is opened here, and would show it too.
  reaction(
    () => (layout.isReady && store.terminalTabsHydrated ? listHeldTabs().terminal : null),
    (held, heldBefore) => {
      if (!held || !heldBefore) return;
      for (const tabId of held) {
        if (!heldBefore.includes(tabId)) link.reportTabMoved(MAIN_WINDOW_ADDRESS, 'terminal', tabId);
      }
    },
    { equals: compareShallow, signal },
  );
  signal.addEventListener('abort', link.mainStarted.add(claimTabs));
  // To the other windows a reload looks like closing: the main window has taken the tabs back, and must let them go.
  if (hasOwnDetachedWindowState(token)) {
    signal.addEventListener(
      'abort',
      when(() => layout.isReady, claimTabs),
    );
  }

  let isMainWindowClosing = false;
  const unsubscribe = korvash.windowing.onMainWindowClosing(() => {
    isMainWindowClosing = true;
  });
  // The user may have stayed here, and then brought the main window back.
  signal.addEventListener(
    'abort',
    link.mainStarted.add(() => {
      isMainWindowClosing = false;
    }),
  );
  const leave = () => {
    clearTimeout(timer);
    syncSnapshot();
    if (!isMainWindowClosing && !link.isEmptied) {
      link.postWindowingMessage({ type: 'detached-closing', sourceClientId, tabsByKind: listHeldTabs() });
    }
  };
  // With unsaved text the user is asked first, and may stay.
  addEventListener('beforeunload', () => fileEditor.dirty || leave(), { signal });
  addEventListener('pagehide', () => fileEditor.dirty && leave(), { signal });
  signal.addEventListener('abort', () => {
    clearTimeout(timer);
    unsubscribe();
  });
}
