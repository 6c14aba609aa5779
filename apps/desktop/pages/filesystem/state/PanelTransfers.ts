/*
 * Turns a copy, cut, paste or drop into a request (what, and from which terminal) and a target
 * (which tab and directory), and compares the names with the target's listing. Without a clash the
 * transfer starts at once with the strategy 'error'; with one, both halves are parked in
 * `pendingPaste` until the user picks a strategy or drops the question. The clipboard lives in the
 * app store, the parked paste in this object. A start that is refused shows in the target tab's
 * status line, while a transfer that fails later raises a toast.
 */
import type {
  ConflictStrategy,
  FileTransferMode,
  FileTransferTaskSnapshot,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { makeAutoObservable, runInAction, when } from 'mobx';
import { toastStore } from '../../shell/state/toastStore.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import type { FileSystemClipboardState } from '../../stores/transfers/WindowClipboards.ts';
import {
  type DragData,
  extractNativeDropFilePaths,
  getNativeFilePathResolver,
  parseFileSystemPanelDragPayload,
} from '../dragPayload.ts';
import { basenameFromPath, normalizeFileNameForConflict, protectTrailingBlanks } from '../rules/paths.ts';
import { getTransferDetailLabel, getTransferNameLabel } from '../rules/transferLabels.ts';
import { isTransferFinished } from '../rules/transferPanelModel.ts';
import type { FileBrowser } from './FileBrowser.ts';
import type { TabListings } from './TabListings.ts';

const CONFLICT_NAMES_SHOWN = 4;

/** What is pasted or dropped. A drop makes its own, and leaves the clipboard alone. */
type PasteRequest = Pick<FileSystemClipboardState, 'mode' | 'sourceTerminalId' | 'sourcePaths' | 'itemNames'>;

/**
 * Captured when the paste or drop happens, so switching tabs or directories while a question is
 * open does not redirect it. `entries` must be the listing of `path`, because conflicts are looked
 * up in it; change the two together, as `enterFolder` does.
 */
interface PasteTarget {
  place: string;
  tabId: string;
  path: string;
  osType: string | undefined;
  entries: readonly FileSystemEntry[];
}

/** A paste that waits for the user's word on names that are taken. */
interface PendingPaste {
  request: PasteRequest;
  target: PasteTarget;
  conflictNames: string[];
}

/** Copy, cut, paste and drop: each paste or drop becomes one transfer, which the host runs and nobody waits for. */
export class PanelTransfers {
  pendingPaste: PendingPaste | null = null;
  /**
   * Remembers only a yes. After a no, the next native drop asks the host again.
   */
  #isSameMachine = false;
  readonly #store: AppStore;
  readonly #listings: TabListings;
  readonly #browser: FileBrowser;

  constructor(store: AppStore, listings: TabListings, browser: FileBrowser) {
    this.#store = store;
    this.#listings = listings;
    this.#browser = browser;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /**
   * Null while nothing is on the clipboard. The mode picks the text: three cut items call
   * `clipboardReadyToPasteMove` with 3.
   */
  get clipboardHint(): string | null {
    const clipboard = this.#store.fileSystemClipboard;
    const { clipboardReadyToPasteMove: move, clipboardReadyToPasteCopy: copy } = this.#texts;
    return clipboard && { move, copy }[clipboard.mode](clipboard.itemNames.length);
  }

  /**
   * With five taken names a to e this gives "a, b, c, d ...", with four just "a, b, c, d". Empty
   * when no paste is waiting.
   */
  get overwriteConflictPreview(): string {
    const names = this.pendingPaste?.conflictNames ?? [];
    return (
      names.slice(0, CONFLICT_NAMES_SHOWN).join(', ') + (names.length > CONFLICT_NAMES_SHOWN ? ' ...' : '')
    );
  }

  /**
   * An empty list leaves the earlier clipboard as it is. A cut only records the mode here; no file
   * is touched before the paste.
   */
  setClipboardFromEntries(entries: readonly FileSystemEntry[], mode: FileTransferMode): void {
    if (entries.length === 0) return;
    const { tab, currentPath } = this.#browser;
    const { cutItemsToClipboard: move, copiedItemsToClipboard: copy } = this.#texts;
    const request = requestFor(mode, tab.id, entries);
    this.#store.setFileSystemClipboard({ ...request, sourceBasePath: currentPath, createdAt: Date.now() });
    this.#listings.showStatus(tab.id, { move, copy }[mode](entries.length));
  }

  setClipboardFromSelection(mode: FileTransferMode): void {
    this.setClipboardFromEntries(this.#browser.selectedEntries, mode);
  }

  clearClipboard(): void {
    this.dropPendingPaste();
    this.#store.clearFileSystemClipboard();
  }

  /**
   * The transfer reads through the source terminal, so its tab must still be open; otherwise the
   * clipboard is emptied and the shown tab says why. A paste does not empty the clipboard itself,
   * so copied items can be pasted again.
   */
  handlePasteClipboard(): void {
    const clipboard = this.#store.fileSystemClipboard;
    if (!clipboard) return;
    if (this.#store.getTerminalTab(clipboard.sourceTerminalId)) {
      this.#requestClipboardTransfer(clipboard, this.#target);
      return;
    }
    this.clearClipboard();
    this.#listings.showFailure(this.#browser.tab.id, new Error(this.#texts.clipboardTabClosed));
  }

  /** A drop always copies: into `folder`, or into the directory that was shown at its moment. */
  async handleExplorerDrop(drag: DragData, folder?: string): Promise<void> {
    // The target and the drag data are both read before the first await. Later the user may have
    // moved on to another tab, and a browser gives out drag data only while the drop event is
    // being handled.
    const shown = this.#target;
    const payload = parseFileSystemPanelDragPayload(drag);
    try {
      const request = payload
        ? requestFor('copy', payload.sourceTerminalId, payload.entries)
        : await this.#requestForNativePaths(extractNativeDropFilePaths(drag, getNativeFilePathResolver()));
      // Dropping /a and /b onto the folder /a of the same tab does nothing at all, not even for
      // /b. The paths are compared as plain strings.
      const isOnItself =
        request.sourceTerminalId === shown.tabId && request.sourcePaths.includes(folder ?? '');
      if (isOnItself) return;
      // A folder that is not on show must be listed first, as its names are needed for the
      // conflict check. If that fails, nothing is transferred and the tab of the drop shows the
      // error.
      const target = folder === undefined ? shown : await enterFolder(shown, folder);
      // Code after an await is no longer inside a MobX action, and this call may set
      // `pendingPaste`.
      runInAction(() => this.#requestClipboardTransfer(request, target));
    } catch (failure) {
      this.#listings.showFailure(shown.tabId, failure);
    }
  }

  /**
   * The question is taken away before the transfer starts, so a second confirmation finds nothing
   * and starts nothing. The strategy holds for the whole request, not for single names.
   */
  confirmConflictAndPaste(strategy: ConflictStrategy): void {
    const pending = this.pendingPaste;
    this.dropPendingPaste();
    if (pending) this.#queueClipboardTransfer(pending.request, pending.target, strategy);
  }

  dropPendingPaste(): void {
    this.pendingPaste = null;
  }

  get #texts() {
    return this.#store.i18n.t.filesystem;
  }

  /**
   * Before a listing has succeeded there is neither path nor entries: the paste then goes to "."
   * and no conflict is found here, which leaves taken names to the 'error' strategy.
   */
  get #target(): PasteTarget {
    const { tab, place, state } = this.#browser;
    return {
      place,
      tabId: tab.id,
      path: state.currentPath || '.',
      osType: tab.remoteOs,
      entries: state.entries,
    };
  }

  /**
   * Native files come with paths of the user's own machine, which mean something to the host only
   * if it runs there too. A local terminal then stands in as the source. Each failed check throws,
   * and `handleExplorerDrop` shows the message.
   */
  async #requestForNativePaths(paths: string[]): Promise<PasteRequest> {
    if (paths.length === 0)
      throw new Error('Drop payload was detected but no readable file data was available.');
    this.#isSameMachine ||= (await korvash.gateway.isSameMachine()).sameMachine;
    if (!this.#isSameMachine)
      throw new Error(
        'Local drag-and-drop is not available when frontend and backend are on different machines.',
      );
    const localTabId = this.#store.getPreferredLocalTerminalId();
    if (!localTabId) throw new Error('No Local terminal is available for local filesystem drag-and-drop.');
    return requestFor(
      'copy',
      localTabId,
      paths.map((path) => ({ path, name: basenameFromPath(path) })),
    );
  }

  /** Trusts the last listing: a name that has appeared since is refused by the host. */
  #requestClipboardTransfer(request: PasteRequest, target: PasteTarget): void {
    // Both sides go through the same normalization for the target's system, since the target
    // decides which names are equal. The question still shows the names as they are at the source.
    const keyOf = (name: string) => normalizeFileNameForConflict(name, target.osType);
    const taken = new Set(target.entries.map(({ name }) => keyOf(name)));
    const conflictNames = request.itemNames.filter((name) => taken.has(keyOf(name)));
    if (conflictNames.length > 0) this.pendingPaste = { request, target, conflictNames };
    else this.#queueClipboardTransfer(request, target, 'error');
  }

  #queueClipboardTransfer(
    request: PasteRequest,
    target: PasteTarget,
    conflictStrategy: ConflictStrategy,
  ): void {
    const { mode, sourceTerminalId, sourcePaths, itemNames } = request;
    const { movingItems: move, copyingItems: copy } = this.#texts;
    this.#listings.showStatus(target.tabId, { move, copy }[mode](itemNames.length));
    // Not awaited. The second handler sees only a start that was rejected; how a started transfer
    // ends is left to `#announceFailure`.
    this.#store
      .startFileTransfer({
        origin: 'user',
        mode,
        sourceTerminalId,
        sourcePaths: [...sourcePaths],
        targetTerminalId: target.tabId,
        targetDirPath: protectTrailingBlanks(target.path),
        overwrite: conflictStrategy === 'overwrite',
        conflictStrategy,
      })
      .then(
        (task) => this.#announceFailure(task),
        (failure) => this.#listings.showFailure(target.tabId, failure),
      );
  }

  /** By then the panel may be closed, and a lost machine that is back is listed as if nothing had been: the notice stays. */
  async #announceFailure({ id }: FileTransferTaskSnapshot): Promise<void> {
    // Looks the task up anew at each call, so that `when` tracks the store. The snapshot that was
    // passed in would never change.
    const latest = () => this.#store.fileTransferTasks[id];
    // A task that has vanished from the store ends the wait too, which would otherwise last for
    // good.
    await when(() => !latest() || isTransferFinished(latest()));
    const task = latest();
    if (task?.status !== 'error') return;
    const message = `${getTransferNameLabel(task)}: ${getTransferDetailLabel(this.#texts, task)}`;
    toastStore.push({ kind: 'danger', title: this.#texts.transferFailed, message, duration: 0 });
  }
}

async function enterFolder(shown: PasteTarget, path: string): Promise<PasteTarget> {
  const { entries } = await korvash.filesystem.list(shown.tabId, protectTrailingBlanks(path));
  return { ...shown, path, entries };
}

/**
 * `sourcePaths` and `itemNames` keep the same order, so equal indexes mean the same item. Name and
 * path suffice, which lets native files without a full entry pass.
 */
function requestFor(
  mode: FileTransferMode,
  sourceTerminalId: string,
  items: readonly Pick<FileSystemEntry, 'name' | 'path'>[],
): PasteRequest {
  return {
    mode,
    sourceTerminalId,
    sourcePaths: items.map(({ path }) => path),
    itemNames: items.map(({ name }) => name),
  };
}
