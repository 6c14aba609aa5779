import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { runInAction } from 'mobx';
import { letKeysGo } from '../../shell/kit/settleKeys.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import {
  createWindowingChannel,
  type WindowingChannel,
  type WindowingMessage,
} from '../../stores/windows/windowingChannel.ts';
import { PANEL_KIND_ORDER, type PanelKind } from '../tree/LayoutTree.ts';
import { letPanelGo, letTabsGo, takeInTabs } from './panelContents.ts';

const log = logger('Workspace');

/** Addresses the main window, whose client id a window that was opened by a detached one does not know. */
export const MAIN_WINDOW_ADDRESS = 'main';

export type Message<Type> = Extract<WindowingMessage, { type: Type }>;

interface DragListener {
  hearDragStart(message: Message<'drag-start'>): void;
  hearDragEnd(sourceClientId: string): void;
  /** Tells the other windows that this window's own drag is over. */
  endOwnDrag(): void;
}

/** This window's end of the channel between the windows, and what it does when tabs have moved. */
export class WindowLink {
  /** True once this window has given away all that it showed, and is closing for that reason. */
  isEmptied = false;
  /** The main window has loaded anew, and knows of no tab that is shown elsewhere. */
  readonly mainStarted = new Listeners();
  readonly #store: AppStore;
  #channel: WindowingChannel | null = null;

  constructor(store: AppStore) {
    this.#store = store;
  }

  open(drags: DragListener, signal: AbortSignal): void {
    const channel = createWindowingChannel();
    channel.onmessage = ({ data }) => runInAction(() => this.#receive(data, drags));
    this.#channel = channel;
    const { isDetachedWindow, windowClientId } = this.#store;
    if (!isDetachedWindow)
      this.postWindowingMessage({ type: 'main-started', sourceClientId: windowClientId });
    signal.addEventListener('abort', () => {
      drags.endOwnDrag();
      channel.close();
      this.#channel = null;
    });
  }

  postWindowingMessage(message: WindowingMessage): void {
    log.attempt(`Posting "${message.type}"`, undefined, () => this.#channel?.postMessage(message));
  }

  /** Tells the window that had the tab that it is shown here now. */
  reportTabMoved(sourceClientId: string, kind: PanelKind, tabId: string): void {
    this.postWindowingMessage({
      type: 'tab-moved',
      sourceClientId,
      targetClientId: this.#store.windowClientId,
      kind,
      tabId,
    });
  }

  #receive(message: WindowingMessage, drags: DragListener): void {
    switch (message.type) {
      case 'drag-start':
        drags.hearDragStart(message);
        break;
      case 'drag-end':
        drags.hearDragEnd(message.sourceClientId);
        break;
      case 'main-started':
        this.mainStarted.notify();
        break;
      case 'detached-closing':
        if (!this.#store.isDetachedWindow) this.#takeBack(message.tabsByKind);
        break;
      case 'tab-moved':
      case 'panel-moved':
        if (!this.#isFromHere(message)) break;
        // Whoever has dragged it there goes on there. The end of the drag does not tell: the browser takes a drop on
        // nothing for one that was accepted.
        letKeysGo();
        if (this.#giveUp(message)) this.#closeAfterTransfer(drags);
    }
  }

  #isFromHere({ sourceClientId, targetClientId }: Message<'tab-moved' | 'panel-moved'>): boolean {
    const { windowClientId, isDetachedWindow } = this.#store;
    const isNamed =
      sourceClientId === windowClientId || (sourceClientId === MAIN_WINDOW_ADDRESS && !isDetachedWindow);
    return isNamed && targetClientId !== windowClientId;
  }

  /** True when nothing is left to show. */
  #giveUp(message: Message<'tab-moved' | 'panel-moved'>): boolean {
    const { layout } = this.#store;
    const { kind } = message;
    if (message.type === 'tab-moved') {
      letTabsGo(this.#store, kind, [message.tabId]);
      const [only, ...others] = layout.panels;
      return others.length === 0 && only.kind === kind && layout.getPanelTabIds(only.id).length === 0;
    }
    if (layout.getPanelKindById(message.sourcePanelId) !== kind) return false;
    const isLast = !layout.canRemovePanel(message.sourcePanelId);
    letPanelGo(this.#store, message.sourcePanelId, kind, message.tabIds);
    return isLast;
  }

  #closeAfterTransfer(drags: DragListener): void {
    if (!this.#store.isDetachedWindow) return;
    this.isEmptied = true;
    // A window that is gone hears no end of its drag.
    drags.endOwnDrag();
    log.inBackground('Closing the emptied window', korvash.windowControls.close());
  }

  /** Whichever window opened the closing one: that may itself be gone by now. */
  #takeBack(tabsByKind: Partial<Record<PanelKind, string[]>> = {}): void {
    for (const kind of PANEL_KIND_ORDER) {
      takeInTabs(this.#store, kind, { tabBinding: { tabIds: tabsByKind[kind] ?? [] } });
    }
    this.#store.layout.syncPanelBindings();
  }
}
