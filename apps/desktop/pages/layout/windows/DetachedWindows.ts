import { logger } from '@tovrel/shared/util/logger.ts';
import { runInAction } from 'mobx';
import { letKeysGo, openingWindow } from '../../shell/kit/settleKeys.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import {
  buildDetachedLayoutTree,
  openDetachedWindowState,
} from '../../stores/windows/detachedWindowState.ts';
import type { DraggedTab } from '../store/LayoutDrag.ts';
import { PANEL_KIND_ADAPTERS } from '../store/panelKindAdapters.ts';
import { bindTabs, type PanelKind } from '../tree/LayoutTree.ts';
import { isClosableKind } from '../WorkspaceActions.ts';
import { letPanelGo, letTabsGo, type PanelContents, packPanel, packTabs } from './panelContents.ts';

const log = logger('Workspace');

type TabOfKind = Pick<DraggedTab, 'kind' | 'tabId'>;

/** Moves work into new windows. Nothing leaves this one before the host has said that the other is open. */
export class DetachedWindows {
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
  }

  requestDetachPanelToWindow(panelId: string): void {
    log.inBackground('Detaching a panel', this.detachPanelToWindow(panelId));
  }

  requestDetachTabToWindow(tab: TabOfKind): void {
    log.inBackground('Detaching a tab', this.detachTabToWindow(tab));
  }

  requestOpenKindInDetachedWindow(kind: PanelKind): void {
    log.inBackground('Opening a window', this.openKindInDetachedWindow(kind));
  }

  async detachPanelToWindow(panelId: string): Promise<void> {
    const store = this.#store;
    const kind = store.layout.getPanelKindById(panelId);
    if (!kind || !store.layout.canRemovePanel(panelId)) return;
    const contents = packPanel(store, panelId, kind);
    if (!(await this.#open(kind, contents))) return;
    runInAction(() => {
      if (store.layout.focusedPanelId === panelId) letKeysGo();
      letPanelGo(store, panelId, kind, contents.tabBinding?.tabIds ?? []);
    });
  }

  /** What is typed while the window opens is meant for the tab, which is in front for so long and gets it. */
  async detachTabToWindow({ kind, tabId }: TabOfKind): Promise<void> {
    const store = this.#store;
    const { layout } = store;
    const panelId = layout.getPanelIdOfTab(kind, tabId);
    const formerTabId = panelId && layout.getPanelActiveTabId(panelId);
    if (panelId) layout.setPanelActiveTab(panelId, tabId);
    else letKeysGo();
    if (!(await this.#open(kind, packTabs(store, bindTabs([tabId]))))) return;
    runInAction(() => {
      if (panelId && layout.getPanelActiveTabId(panelId) === tabId) {
        if (layout.focusedPanelId === panelId) letKeysGo();
        if (formerTabId) layout.uncoverTab(panelId, formerTabId);
      }
      letTabsGo(store, kind, [tabId]);
    });
  }

  /** For a kind that this window has no room for. Chats and terminals go there; files and figures can show in both. */
  async openKindInDetachedWindow(kind: PanelKind): Promise<void> {
    const store = this.#store;
    const tabIds = store.getLayoutBindableTabIds(kind);
    const binding = bindTabs(tabIds, PANEL_KIND_ADAPTERS[kind].getGlobalActiveTabId(store));
    letKeysGo();
    const isOpen = await this.#open(kind, packTabs(store, binding));
    if (isOpen && isClosableKind(kind)) runInAction(() => letTabsGo(store, kind, tabIds));
  }

  /** What is typed into an editor goes along until the new window reads it. Without all of it, the editor stays here too. */
  #open(kind: PanelKind, { tabBinding, ...records }: PanelContents): Promise<boolean> {
    const { windowClientId, fileEditor } = this.#store;
    const state = {
      sourceClientId: windowClientId,
      layoutTree: buildDetachedLayoutTree(kind, tabBinding),
      createdAt: Date.now(),
      ...records,
    };
    return openingWindow(
      openDetachedWindowState(state, records.fileEditorSnapshot && fileEditor.captureSnapshot),
    );
  }
}
