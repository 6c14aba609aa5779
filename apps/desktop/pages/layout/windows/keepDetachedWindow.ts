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
  const saveSnapshot = keepSnapshot(store, token, sourceClientId, signal);
  const listHeldTabs = followHeldTabs(store, token, signal);
  claimHeldTabs(store, link, token, listHeldTabs, signal);

  let isMainWindowClosing = false;
  const stopListening = [
    korvash.windowing.onMainWindowClosing(() => {
      isMainWindowClosing = true;
    }),
    // The user may have stayed here, and then brought the main window back.
    link.mainStarted.add(() => {
      isMainWindowClosing = false;
    }),
  ];
  for (const stop of stopListening) signal.addEventListener('abort', stop);
  const leave = () => {
    saveSnapshot();
    if (!isMainWindowClosing && !link.isEmptied) {
      link.postWindowingMessage({ type: 'detached-closing', sourceClientId, tabsByKind: listHeldTabs() });
    }
  };
  // Before that the user may still stay.
  addEventListener('pagehide', leave, { signal });
}

/** Answers a function that brings the copy up to date at once. */
function keepSnapshot(
  store: AppStore,
  token: string,
  sourceClientId: string,
  signal: AbortSignal,
): () => void {
  const { layout, fileEditor } = store;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const save = () => {
    clearTimeout(timer);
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
  reaction(
    () => [layout.tree, fileEditor.captureSnapshot()],
    () => {
      clearTimeout(timer);
      timer = setTimeout(save, SNAPSHOT_DELAY_MS);
    },
    { signal },
  );
  signal.addEventListener('abort', () => clearTimeout(timer));
  return save;
}

/** Answers a function that lists the tabs which go home when the window closes. */
function followHeldTabs(store: AppStore, token: string, signal: AbortSignal): () => TabIdsByKind {
  const { layout } = store;
  // The tabs of a panel that was closed here stand in no panel, and must go home all the same.
  const kindsEverShown = new Set<PanelKind>();
  autorun(
    () => {
      if (layout.isReady) for (const { kind } of layout.panels) kindsEverShown.add(kind);
    },
    { signal },
  );
  return () => {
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
}

/** Tells the main window of just those tabs: one that is claimed and never returned would show nowhere. */
function claimHeldTabs(
  store: AppStore,
  link: WindowLink,
  token: string,
  listHeldTabs: () => TabIdsByKind,
  signal: AbortSignal,
): void {
  const { layout } = store;
  const claim = (kind: TabKind, tabIds: readonly string[]) => {
    for (const tabId of tabIds) link.reportTabMoved(MAIN_WINDOW_ADDRESS, kind, tabId);
  };
  const claimAll = () => {
    const held = listHeldTabs();
    for (const kind of PANEL_KIND_ORDER.filter(supportsTabs)) claim(kind, held[kind]);
  };
  // The main window hears from the host of a terminal that is opened here, and would show it too.
  reaction(
    () => (layout.isReady && store.terminalTabsHydrated ? listHeldTabs().terminal : null),
    (held, heldBefore) => {
      if (!held || !heldBefore) return;
      const opened = held.filter((tabId) => !heldBefore.includes(tabId));
      claim('terminal', opened);
    },
    { equals: compareShallow, signal },
  );
  signal.addEventListener('abort', link.mainStarted.add(claimAll));
  // To the other windows a reload looks like closing: the main window has taken the tabs back, and must let them go.
  if (hasOwnDetachedWindowState(token)) {
    signal.addEventListener(
      'abort',
      when(() => layout.isReady, claimAll),
    );
  }
}
