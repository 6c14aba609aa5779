import type { LayoutStore } from '../../layout/store/LayoutStore.ts';
import type { PanelKind } from '../../layout/tree/LayoutTree.ts';
import type { I18nStore } from '../../shell/i18n/I18nStore.ts';
import type { TerminalInventory } from '../terminals/TerminalInventory.ts';
import { buildDetachedLayoutTree, openDetachedWindowState } from '../windows/detachedWindowState.ts';
import { EditorRecovery } from './EditorRecovery.ts';
import { FileEditorStore } from './FileEditorStore.ts';
import { type FileEditorSnapshot, IDLE_FILE_EDITOR } from './fileEditorSnapshot.ts';

interface Collaborators {
  i18n: I18nStore;
  layout: LayoutStore;
  inventory: TerminalInventory;
  windowClientId: string;
}

/** Where the editor's document meets the window's tabs and panels, and other windows. */
export class EditorRouting {
  readonly fileEditor: FileEditorStore;
  readonly recovery: EditorRecovery;
  readonly #with: Collaborators;

  constructor(collaborators: Collaborators) {
    const { i18n, layout, inventory } = collaborators;
    this.#with = collaborators;
    this.fileEditor = new FileEditorStore({
      i18n,
      layout,
      openDetachedFileEditorForPath: this.openDetachedFileEditorForPath,
      machineOf: this.#machineOf,
      findTabOn: inventory.findTabOn,
      disconnectionOf(terminalId) {
        const tab = inventory.getTerminalTab(terminalId);
        // One that is being connected serves no files yet either.
        const isOutOfReach = tab?.config.type === 'ssh' && tab.runtimeState !== 'ready';
        return isOutOfReach ? i18n.t.terminal.disconnected(tab.title) : null;
      },
    });
    this.recovery = new EditorRecovery({
      fileEditor: this.fileEditor,
      layout,
      openInNewWindow: (text) => this.#openInNewWindow(text),
    });
  }

  readonly openFileEditorFromFileSystem = async (terminalId: string, filePath: string): Promise<boolean> => {
    if (!this.#with.inventory.supportsFilesystemForTabId(terminalId)) return false;
    return this.fileEditor.openFromFileSystem(terminalId, filePath);
  };

  /** The new window reads the file itself, before it knows which machine that is on. */
  readonly openDetachedFileEditorForPath = (terminalId: string, filePath: string): Promise<boolean> => {
    const machine = this.#machineOf(terminalId);
    return this.#openInNewWindow({ ...IDLE_FILE_EDITOR, terminalId, machine, filePath, mode: 'loading' });
  };

  /** Only an editor with unsaved text asks. */
  readonly canClosePanel = async (kind: PanelKind): Promise<boolean> =>
    kind !== 'fileEditor' || this.fileEditor.confirmDiscard();

  readonly onPanelRemoved = (kind: PanelKind): void => {
    if (kind === 'fileEditor') this.fileEditor.clear();
  };

  readonly #machineOf = (terminalId: string): string | undefined =>
    this.#with.inventory.getTerminalTab(terminalId)?.monitorIdentity;

  #openInNewWindow(fileEditorSnapshot: FileEditorSnapshot): Promise<boolean> {
    return openDetachedWindowState({
      sourceClientId: this.#with.windowClientId,
      layoutTree: buildDetachedLayoutTree('fileEditor'),
      createdAt: Date.now(),
      fileEditorSnapshot,
    });
  }
}
