/*
 * Builds the parts that make a window's workspace work (actions, detached windows, window link and
 * drag controller) around one shared store. Construction only wires them together; listening
 * begins with `attach`, whose returned function ends it.
 */
import { compareShallow, reaction } from 'mobx';
import type { AppStore } from '../stores/AppStore.ts';
import { DragController } from './dragAndDrop/DragController.ts';
import { WorkspaceActions } from './WorkspaceActions.ts';
import { DetachedWindows } from './windows/DetachedWindows.ts';
import { keepDetachedWindow } from './windows/keepDetachedWindow.ts';
import { WindowLink } from './windows/WindowLink.ts';

/** All that the workspace of a window does, apart from being drawn. */
export class Workspace {
  readonly store: AppStore;
  readonly actions: WorkspaceActions;
  readonly windows: DetachedWindows;
  readonly dragController: DragController;
  readonly #link: WindowLink;

  constructor(store: AppStore) {
    this.store = store;
    this.actions = new WorkspaceActions(store);
    this.windows = new DetachedWindows(store);
    store.setTabWindowOpener((tabId) => this.windows.requestDetachTabToWindow({ kind: 'terminal', tabId }));
    // Must exist before the drag controller, which is handed this same link.
    this.#link = new WindowLink(store);
    this.dragController = new DragController({
      store,
      link: this.#link,
      actions: this.actions,
      windows: this.windows,
    });
  }

  /** Starts listening, with `root` as the place where drags are taken; answers what ends it all. */
  attach(root: HTMLElement): () => void {
    const { store } = this;
    // One signal ends everything that is begun here, so whatever is added should take it too.
    const attachment = new AbortController();
    const { signal } = attachment;
    this.#link.open(this.dragController, signal);
    this.dragController.install(root, signal);
    if (store.isDetachedWindow) keepDetachedWindow(store, this.#link, signal);
    // Compares ids only: a changed title does nothing, while a tab that opens, closes or changes
    // place brings the panels in line. It does not run for the tabs already there at attaching.
    reaction(
      () => [...store.terminalTabs, ...store.chat.sessions].map(({ id }) => id),
      () => store.layout.syncPanelBindings({ persist: false }),
      { equals: compareShallow, signal },
    );
    return () => attachment.abort();
  }
}
