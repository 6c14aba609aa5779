import type { FileWrite, PathRename } from '@tovrel/shared/desktop/filesystem.ts';
import { isFileChangedError } from '@tovrel/shared/terminals/fileChanged.ts';
import type { TextFileEncoding } from '@tovrel/shared/terminals/files.ts';
import { isPathMissingError } from '@tovrel/shared/terminals/isPathMissingError.ts';
import { checksum } from '@tovrel/shared/util/checksum.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { makeAutoObservable, observableRef, reaction, runInAction, when } from 'mobx';
import type { LayoutStore } from '../../layout/store/LayoutStore.ts';
import type { I18nStore } from '../../shell/i18n/I18nStore.ts';
import { log } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import {
  type FileEditorMode,
  type FileEditorSnapshot,
  IDLE_FILE_EDITOR,
  normalizeFileEditorSnapshot,
} from './fileEditorSnapshot.ts';
import {
  MEDIA_PREVIEW_MAX_BYTES,
  resolveFilePreviewKindForPath,
  TEXT_PREVIEW_MAX_BYTES,
} from './filePreviewSupport.ts';

interface EditorWindow {
  readonly i18n: I18nStore;
  readonly layout: LayoutStore;
  openDetachedFileEditorForPath(terminalId: string, filePath: string): Promise<boolean>;
  machineOf(terminalId: string): string | undefined;
  findTabOn(machine: string | undefined, terminalId: string): string;
  /** Says that the tab's machine cannot be reached; null while it can. */
  disconnectionOf(terminalId: string): string | null;
}

type ShownDocument = FileEditorSnapshot & { contentBase64?: string; mimeType?: string; fileSize?: number };

/** A text that a save would have replaced, though nobody has read it here. */
interface ForeignText {
  /** Its checksum, or why it could not be read. */
  mark: number | string;
  question: string;
}

interface SavedText {
  terminalId: string;
  filePath: string;
  content: string;
  fileEncoding: TextFileEncoding | undefined;
}

/** The one document of a window: a text to edit, or an image or PDF to look at, on the machine of a tab. */
export class FileEditorStore {
  terminalId: string | null = null;
  machine: string | undefined = undefined;
  filePath: string | null = null;
  mode: FileEditorMode = 'idle';
  content = '';
  contentBase64 = '';
  mimeType = '';
  fileSize = 0;
  dirty = false;
  /** Some bytes of the file did not decode, so `save` refuses. */
  lossy = false;
  /** What `save` writes; plain UTF-8 without one. */
  fileEncoding: TextFileEncoding | undefined = undefined;
  /** Of the text that the file held when it was last read or saved here. */
  savedChecksum: number | undefined = undefined;
  /** Where the user types, in characters of the shown text. It draws nothing, so nothing observes it. */
  caret = 0;
  /** A save is under way. */
  busy = false;
  errorMessage: string | null = null;
  statusMessage: string | null = null;
  /** A save waits for the user's word on it. They may type on meanwhile. */
  foreignText: ForeignText | null = null;
  /** Whether the user is asked if the unsaved text may be lost. */
  asksToDiscard = false;
  #answerDiscard: ((isAgreed: boolean) => void) | undefined;
  /** Rises whenever another document is shown; a load or save of an earlier one then changes nothing. */
  documentVersion = 0;
  readonly #window: EditorWindow;

  constructor(window: EditorWindow) {
    this.#window = window;
    makeAutoObservable(this, { caret: false, foreignText: observableRef }, STORE_OPTIONS);
    // What could not be read for want of a connection is read once that is back.
    reaction(
      () => this.disconnection,
      (disconnection) => {
        if (!disconnection && this.mode === 'error') log.inBackground('Loading a file', this.refresh());
      },
    );
    // What others have written meanwhile was not shown.
    reaction(
      () => this.isUnedited,
      (isUnedited) => {
        if (isUnedited && this.mode === 'text') log.inBackground('Reading a file again', this.#readAgain());
      },
    );
  }

  get hasActiveDocument(): boolean {
    return Boolean(this.terminalId && this.filePath);
  }

  /** Whether the text that is shown is the file's. */
  get isUnedited(): boolean {
    return !this.dirty && !this.busy;
  }

  get canSave(): boolean {
    return this.mode === 'text' && this.dirty && !this.busy && this.hasActiveDocument && !this.disconnection;
  }

  get disconnection(): string | null {
    const { terminalId, machine } = this;
    return terminalId && this.#window.disconnectionOf(this.#window.findTabOn(machine, terminalId));
  }

  get previewDataUrl(): string {
    return this.mimeType && this.contentBase64 ? `data:${this.mimeType};base64,${this.contentBase64}` : '';
  }

  /** Shows the file here, or in a new window when this one has no editor panel. */
  async openFromFileSystem(terminalId: string, filePath: string): Promise<boolean> {
    const { layout } = this.#window;
    const hasPanel = Boolean(layout.getPrimaryPanelId('fileEditor'));
    if (!hasPanel && (await this.#window.openDetachedFileEditorForPath(terminalId, filePath))) return true;
    if (!layout.ensurePrimaryPanelForKind('fileEditor')) throw new Error(this.#texts.openPanelFailed);
    layout.focusPrimaryPanel('fileEditor');
    if (this.terminalId === terminalId && this.filePath === filePath && this.mode !== 'error') return true;
    if (!(await this.confirmDiscard())) return false;
    return this.#open(terminalId, filePath, this.#window.machineOf(terminalId));
  }

  async refresh(): Promise<boolean> {
    const { terminalId, machine, filePath } = this;
    if (!terminalId || !filePath || this.busy || this.mode === 'loading') return false;
    if (!(await this.confirmDiscard())) return false;
    return this.#open(this.#window.findTabOn(machine, terminalId), filePath, machine);
  }

  /** True when no unsaved text would be lost, or the user agrees to lose it. */
  async confirmDiscard(): Promise<boolean> {
    if (!this.dirty) return true;
    this.answerDiscard(false);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    this.#answerDiscard = resolve;
    this.asksToDiscard = true;
    return promise;
  }

  answerDiscard(isAgreed: boolean): void {
    this.asksToDiscard = false;
    this.#answerDiscard?.(isAgreed);
  }

  updateContent(text: string): void {
    if (this.mode !== 'text') return;
    this.content = text;
    // Who has undone it all has nothing to lose, unless another text is on its way into the file.
    this.dirty = this.busy || checksum(text) !== this.savedChecksum;
    this.statusMessage = null;
  }

  /** Replaces what stands in the file, unless that has changed once more since `foreignText` was found. */
  async replaceForeignText(): Promise<boolean> {
    return this.#save(this.foreignText?.mark);
  }

  keepForeignText(): void {
    this.foreignText = null;
  }

  async save(): Promise<boolean> {
    return this.#save();
  }

  async #save(agreedMark?: ForeignText['mark']): Promise<boolean> {
    if (this.busy) return this.#saveAgain();
    const { filePath, content, fileEncoding, savedChecksum } = this;
    if (!this.canSave || !this.terminalId || !filePath) return false;
    const terminalId = this.#window.findTabOn(this.machine, this.terminalId);
    this.terminalId = terminalId;
    this.statusMessage = null;
    this.foreignText = null;
    this.errorMessage = this.lossy ? this.#texts.lossySaveRefused : null;
    if (this.lossy) return false;
    this.busy = true;
    const version = this.documentVersion;
    try {
      const known = [checksum(content), savedChecksum, agreedMark];
      const foreignText = await this.#write({ terminalId, filePath, content, fileEncoding }, known);
      if (foreignText) return this.#settleSave(version, false, () => Object.assign(this, { foreignText }));
    } catch (error) {
      return this.#settleSave(version, false, () => {
        // What the connection has lost is told for as long as it is lost.
        if (!this.disconnection) this.errorMessage = messageOf(error).trim() || this.#texts.saveErrorFallback;
      });
    }
    return this.#settleSave(version, true, () => {
      this.dirty = this.content !== content;
      this.savedChecksum = checksum(content);
      this.statusMessage = this.#texts.fileSaved;
    });
  }

  /** After the save that is under way, for what was typed since it began. */
  async #saveAgain(): Promise<boolean> {
    const version = this.documentVersion;
    await when(() => !this.busy);
    return version === this.documentVersion && this.save();
  }

  /** Replaces only a text that is known. Answers one that is not, and stays; nothing once the save is done. */
  async #write(
    saved: SavedText,
    known: readonly (ForeignText['mark'] | undefined)[],
  ): Promise<ForeignText | null> {
    const { terminalId, filePath, content, fileEncoding } = saved;
    const found = await this.#readReplaced(terminalId, filePath);
    if (!found.isMissing && !known.includes(found.mark)) return found;
    const replaced = typeof found.mark === 'number' ? found.mark : undefined;
    try {
      await korvash.filesystem.writeTextFile(terminalId, filePath, content, fileEncoding, replaced);
      return null;
    } catch (error) {
      if (!isFileChangedError(error)) throw error;
      return this.#write(saved, known);
    }
  }

  /** A save brings a deleted file back. One that has become too large to read, or binary, may be somebody else's. */
  async #readReplaced(terminalId: string, filePath: string): Promise<ForeignText & { isMissing?: boolean }> {
    try {
      const limit = { maxBytes: MEDIA_PREVIEW_MAX_BYTES };
      const { content } = await korvash.filesystem.readTextFile(terminalId, filePath, limit);
      return { mark: checksum(content), question: this.#texts.changedFileConfirm };
    } catch (error) {
      if (this.disconnection) throw error;
      if (isPathMissingError(error, filePath)) return { mark: checksum(''), question: '', isMissing: true };
      const mark = messageOf(error);
      return { mark, question: `${this.#texts.unreadFileConfirm}\n\n${mark}` };
    }
  }

  /** Goes along when the file, or a directory above it, gets another name: a save would bring the old one back. */
  followRename({ terminalId, sourcePath, targetPath }: PathRename): void {
    if (terminalId !== this.terminalId || !this.filePath?.startsWith(sourcePath)) return;
    const rest = this.filePath.slice(sourcePath.length);
    if (rest && !/^[/\\]/.test(rest)) return;
    this.filePath = targetPath + rest;
    if (this.mode === 'loading')
      log.inBackground('Loading a renamed file', this.#open(terminalId, this.filePath, this.machine));
  }

  /** Shows what somebody else has written into the file, unless the user has begun to edit it. */
  async followWrite({ terminalId, filePath }: FileWrite): Promise<void> {
    if (terminalId === this.terminalId && filePath === this.filePath && this.isUnedited)
      await this.#readAgain();
  }

  async #readAgain(): Promise<void> {
    const { terminalId, filePath, documentVersion: version } = this;
    const read = await readDocument(terminalId!, filePath!).catch(() => undefined);
    if (!read || version !== this.documentVersion || !this.isUnedited) return;
    const statusMessage = read.content === this.content ? this.statusMessage : null;
    runInAction(() =>
      Object.assign(this, { errorMessage: null, statusMessage }, read, { lossy: read.lossy === true }),
    );
  }

  captureSnapshot(): FileEditorSnapshot {
    const { terminalId, machine, filePath, mode, content, caret } = this;
    const { dirty, lossy, fileEncoding, savedChecksum } = this;
    return {
      terminalId,
      ...(machine && { machine }),
      filePath,
      mode,
      content,
      ...(caret > 0 && { caret }),
      dirty,
      ...(lossy && { lossy }),
      ...(fileEncoding && { fileEncoding }),
      ...(savedChecksum !== undefined && { savedChecksum }),
      errorMessage: this.errorMessage,
      statusMessage: this.statusMessage,
    };
  }

  /** False, and no change, for a value that is no snapshot. */
  restoreSnapshot(value: unknown): boolean {
    const snapshot = normalizeFileEditorSnapshot(value);
    if (!snapshot) return false;
    const mustLoad = ['loading', 'image', 'pdf'].includes(snapshot.mode);
    this.#show(mustLoad ? { ...snapshot, mode: 'loading' } : snapshot);
    if (mustLoad) log.inBackground('Loading a file', this.#load(snapshot.terminalId!, snapshot.filePath!));
    return true;
  }

  clear(): void {
    this.#show(IDLE_FILE_EDITOR);
  }

  get #texts() {
    return this.#window.i18n.t.fileEditor;
  }

  #open(terminalId: string, filePath: string, machine: string | undefined): Promise<boolean> {
    this.#show({ ...IDLE_FILE_EDITOR, terminalId, machine, filePath, mode: 'loading' });
    return this.#load(terminalId, filePath);
  }

  async #load(terminalId: string, filePath: string): Promise<boolean> {
    const version = this.documentVersion;
    const read = await readDocument(terminalId, filePath).catch((error: unknown) => ({
      mode: 'error' as const,
      errorMessage: messageOf(error).trim() || this.#texts.previewErrorFallback,
    }));
    if (version !== this.documentVersion) return false;
    this.#show({ ...IDLE_FILE_EDITOR, terminalId, machine: this.machine, filePath, ...read });
    return this.mode !== 'error';
  }

  #settleSave(version: number, saved: boolean, note?: () => void): boolean {
    if (version !== this.documentVersion) return saved;
    runInAction(() => {
      this.busy = false;
      note?.();
    });
    return saved;
  }

  #show(shown: ShownDocument): void {
    const blank = {
      machine: undefined,
      contentBase64: '',
      mimeType: '',
      fileSize: 0,
      fileEncoding: undefined,
      savedChecksum: undefined,
      caret: 0,
      busy: false,
      foreignText: null,
    };
    runInAction(() => {
      this.documentVersion++;
      Object.assign(this, blank, shown, { lossy: shown.lossy === true });
    });
  }
}

async function readDocument(terminalId: string, filePath: string): Promise<Partial<ShownDocument>> {
  const mode = resolveFilePreviewKindForPath(filePath);
  if (mode === 'text') {
    const limit = { maxBytes: TEXT_PREVIEW_MAX_BYTES };
    const { path, content, size, lossy, fileEncoding } = await korvash.filesystem.readTextFile(
      terminalId,
      filePath,
      limit,
    );
    return {
      mode,
      filePath: path,
      content,
      fileSize: size,
      lossy,
      fileEncoding,
      savedChecksum: checksum(content),
    };
  }
  const limit = { maxBytes: MEDIA_PREVIEW_MAX_BYTES };
  const { path, contentBase64, mimeType, size } = await korvash.filesystem.readFileBase64(
    terminalId,
    filePath,
    limit,
  );
  return { mode, filePath: path, contentBase64, mimeType, fileSize: size };
}
