import { autorun } from 'mobx';
import type { LayoutStore } from '../../layout/store/LayoutStore.ts';
import { log } from '../storeLog.ts';
import type { FileEditorStore } from './FileEditorStore.ts';
import { type FileEditorSnapshot, normalizeFileEditorSnapshot } from './fileEditorSnapshot.ts';

/** While somebody types, the host hears of it this often: the text can be a megabyte long. */
const REPORT_INTERVAL_MS = 500;

interface Collaborators {
  fileEditor: FileEditorStore;
  layout: LayoutStore;
  openInNewWindow(text: FileEditorSnapshot): Promise<boolean>;
}

/** Has the host hold what stands unsaved in this window's editor, which then outlives the page, the browser and the host. */
export class EditorRecovery {
  readonly #with: Collaborators;
  /** Texts of editors that are gone, until each has one again. */
  #homeless: readonly FileEditorSnapshot[] = [];
  #isFollowing = false;

  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
  }

  /** The first text shows here, where there is an editor; each other one gets a window of its own. */
  restore(stored: readonly unknown[]): void {
    const { fileEditor, layout } = this.#with;
    const texts = stored.flatMap((text) => normalizeFileEditorSnapshot(text) ?? []);
    if (layout.getPrimaryPanelId('fileEditor')) fileEditor.restoreSnapshot(texts.shift());
    this.#homeless = texts;
    for (const text of texts) log.inBackground('Opening an editor with unsaved text', this.#house(text));
  }

  follow(): void {
    this.#isFollowing = true;
    autorun(this.report, { delay: REPORT_INTERVAL_MS });
  }

  readonly report = (): void => {
    // A page that goes before it has taken its text must not tell that there is none.
    if (!this.#isFollowing) return;
    const { fileEditor } = this.#with;
    const shown = fileEditor.dirty ? [fileEditor.captureSnapshot()] : [];
    const kept = korvash.unsavedTexts.keep([...shown, ...this.#homeless]);
    log.inBackground('Keeping unsaved text', kept);
  };

  async #house(text: FileEditorSnapshot): Promise<void> {
    if (!(await this.#with.openInNewWindow(text))) return;
    this.#homeless = this.#homeless.filter((other) => other !== text);
    this.report();
  }
}
