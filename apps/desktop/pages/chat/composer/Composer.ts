import { quoteMentions } from '@tovrel/shared/chat/mentionText.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { makeAutoObservable, reaction } from 'mobx';
import type { ClipboardEvent, DragEvent, KeyboardEvent } from 'react';
import { letKeysGo } from '../../shell/kit/settleKeys.ts';
import { resolveRichInputClipboardPaste } from '../../shell/state/imageFiles.ts';
import { toastStore } from '../../shell/state/toastStore.ts';
import { editByCommand } from '../../shell/undo/keepTextHistories.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import type { ComposerDraft, ComposerImage, ShownDraft } from '../../stores/chat/ChatBelongings.ts';
import type { ChatInputImage } from '../../stores/chat/chatInput.ts';
import { createImagePreviewDataUrl } from '../../stores/chat/createImagePreviewDataUrl.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import { MentionMenuState } from '../mentions/MentionMenuState.ts';
import type { MentionSuggestion } from '../mentions/mentionSuggestions.ts';
import { type Mention, readsBack, toMentionToken } from '../mentions/mentionTags.ts';
import { readDroppedFiles } from './droppedFiles.ts';
import { buildTag, CURSOR_MARKER, escapeHtml, serializeEditor, toEditorNodes } from './editorContent.ts';
import { getMentionInfo, selectedRangeIn } from './getMentionInfo.ts';

const log = logger('RichInput');

const CARET_MARGIN_PX = 8;
/** In characters: more than most models read at once. The browser lays out a text of several million for many seconds. */
const MAX_PASTED_LENGTH = 1_000_000;

/**
 * The editing of one chat's draft. The text lives in the editor's element, and the draft follows it; edits go through
 * the browser's commands, so undo works.
 */
export class Composer {
  readonly editor: { current: HTMLDivElement | null } = { current: null };
  readonly menu: MentionMenuState;
  /** The tag that a second Backspace deletes. */
  #pendingTag: HTMLElement | undefined;
  /** Where the caret stood when the focus left. */
  #lastRange: Range | undefined;
  /** What the editor holds; the draft's text is another one when it was changed elsewhere. */
  #shownText = '';
  readonly #store: AppStore;
  readonly #sessionId: string;

  constructor(store: AppStore, sessionId: string) {
    this.#store = store;
    this.#sessionId = sessionId;
    this.menu = new MentionMenuState(store);
    makeAutoObservable(this, { editor: false, menu: false }, STORE_OPTIONS);
  }

  get draft(): ShownDraft {
    return this.#store.chat.belongings.draftOf(this.#sessionId);
  }

  /** Shows the draft, and whatever becomes of it outside of the editor. Answers what ends it. */
  attach(): () => void {
    const editor = this.editor.current;
    const session = this.#store.chat.getSessionById(this.#sessionId);
    const stop = reaction(
      () => this.draft.text,
      (text) => text !== this.#shownText && this.#show(text),
      { fireImmediately: true },
    );
    return () => {
      stop();
      this.#store.chat.belongings.reportDrafts();
      // Somebody else has deleted the chat: the rest of the message is meant for no other agent.
      if (session?.isDeleted && document.activeElement === editor) letKeysGo();
    };
  }

  focus(): void {
    if (this.editor.current?.isContentEditable) this.editor.current.focus();
  }

  /**
   * However the focus comes, the caret stands where it stood; the browser would put it at the beginning. A handler of
   * the view would hear nothing from a dialog that gives the focus back as it closes.
   */
  keepCaret(): () => void {
    const editor = this.editor.current!;
    const restore = () => setSelection(this.#lastRange ?? this.#end());
    editor.addEventListener('focus', restore);
    return () => editor.removeEventListener('focus', restore);
  }

  /** At the caret, as if it were pasted. */
  insertText(text: string): void {
    if (!text || !this.editor.current?.isContentEditable) return;
    if (text.length > MAX_PASTED_LENGTH) {
      toastStore.push({ kind: 'danger', message: this.#store.i18n.t.chat.pastedTooLong });
      return;
    }
    this.#select(this.#caret());
    // The command for text would make a block of each line, and takes seconds over a long log.
    const lines = quoteMentions(text.replace(/\r\n?/g, '\n'));
    editByCommand('insertHTML', escapeHtml(lines) + (lines.endsWith('\n') ? CURSOR_MARKER : ''));
    this.#showCaret();
    this.menu.close();
  }

  removeImages(removed: readonly ComposerImage[]): void {
    this.#change({ images: this.draft.images.filter((image) => !removed.includes(image)) });
  }

  acceptSuggestion(entry: MentionSuggestion | undefined): void {
    if (entry?.type === 'pass-chat-spec')
      log.inBackground('Listing the chats', this.menu.openPassChatPicker());
    else if (entry) this.#insertMention(entry, getMentionInfo(this.editor.current!)?.range);
  }

  handleInput(): void {
    // The browser leaves a line break in an emptied editor, which would hide the placeholder.
    const editor = this.editor.current!;
    if (editor.innerHTML === '<br>' || editor.innerHTML === '\n') editor.replaceChildren();
    this.#noteEdit();
    this.#updateSuggestions();
  }

  handleBlur(): void {
    this.#lastRange = selectedRangeIn(this.editor.current!);
    this.menu.close();
  }

  /** Whether the key was one for the tags or the menu. */
  handleKeyDown(event: KeyboardEvent): boolean {
    const { menu } = this;
    if (event.key === 'Backspace') return this.#handleBackspace();
    if (menu.mode === 'closed') return false;
    switch (event.key) {
      case 'ArrowDown':
      case 'ArrowUp':
        menu.moveSelection(event.key === 'ArrowDown' ? 1 : -1);
        return true;
      case 'Enter':
      case 'Tab':
        this.acceptSuggestion(menu.entries[menu.selectedIndex]);
        return true;
      case 'Escape':
        this.#pendingTag = undefined;
        if (menu.mode === 'pass-chat') this.#updateSuggestions();
        else menu.close();
        return true;
      default:
        return false;
    }
  }

  handlePaste(event: ClipboardEvent): void {
    event.preventDefault();
    const { clipboardData } = event;
    const pasted = resolveRichInputClipboardPaste(clipboardData);
    if (pasted.kind === 'text' && pasted.text) this.insertText(pasted.text);
    else this.#takeFiles(clipboardData);
  }

  handleDrop(event: DragEvent): void {
    event.preventDefault();
    this.#takeFiles(event.dataTransfer);
  }

  #takeFiles(data: DataTransfer): void {
    if (!this.editor.current?.isContentEditable) return;
    const { paths, images } = readDroppedFiles(data, this.#store);
    for (const name of paths) {
      const info = getMentionInfo(this.editor.current);
      this.#insertMention({ type: 'file', name }, info?.tag ? undefined : info?.range);
    }
    log.inBackground(
      'Attaching images',
      images.then((files) => this.#attachLocalImages(files)),
    );
  }

  #handleBackspace(): boolean {
    const info = getMentionInfo(this.editor.current!);
    if (info?.tag && info.tag === this.#pendingTag) {
      this.#select(info.range);
      editByCommand('delete');
      this.#noteEdit();
      return true;
    }
    this.#pendingTag = info?.tag;
    if (info?.tag) this.#updateSuggestions();
    return info?.tag !== undefined;
  }

  #insertMention(mention: Mention, replaced = this.#caret()): void {
    const token = toMentionToken(mention);
    if (readsBack(token)) {
      this.#select(replaced);
      editByCommand('insertHTML', buildTag(token).outerHTML + CURSOR_MARKER);
    } else
      log.warn(
        `${JSON.stringify(mention.name)} cannot be mentioned: the agent would read it as something else.`,
      );
    this.#noteEdit();
  }

  async #attachLocalImages(files: readonly File[]): Promise<void> {
    const images: ChatInputImage[] = [];
    for (const localFile of files) {
      // A picture that the browser cannot draw is attached all the same.
      const previewDataUrl = await createImagePreviewDataUrl(localFile).catch(() => undefined);
      const { name, type, size } = localFile;
      images.push({ fileName: name || 'image', mimeType: type, sizeBytes: size, previewDataUrl, localFile });
    }
    await this.#store.chat.belongings.attachImages(this.#sessionId, images);
  }

  #show(text: string): void {
    const editor = this.editor.current!;
    editor.replaceChildren(...toEditorNodes(text), ...(text.endsWith('\n') ? [CURSOR_MARKER] : []));
    this.#lastRange = undefined;
    if (document.activeElement === editor) this.#select(this.#end());
    this.#shownText = text;
    this.#endMention();
  }

  #change(change: Partial<ComposerDraft>): void {
    this.#store.chat.belongings.setDraft(this.#sessionId, { ...this.draft, ...change });
  }

  #noteEdit(): void {
    this.#shownText = serializeEditor(this.editor.current!);
    this.#change({ text: this.#shownText });
    this.#endMention();
  }

  #endMention(): void {
    this.#pendingTag = undefined;
    this.menu.close();
  }

  #updateSuggestions(): void {
    this.menu.suggest(getMentionInfo(this.editor.current!)?.query);
  }

  #caret(): Range {
    const editor = this.editor.current!;
    // Without the focus, the selection is only what the last replacing of the content has left of it.
    return (document.activeElement === editor ? selectedRangeIn(editor) : this.#lastRange) ?? this.#end();
  }

  /** Typing shows the caret; a command leaves the view where it was. */
  #showCaret(): void {
    const editor = this.editor.current!;
    const [caret, view] = [this.#caret().getBoundingClientRect(), editor.getBoundingClientRect()];
    if (caret.top < view.top || caret.bottom > view.bottom) {
      editor.scrollTop += caret.bottom + CARET_MARGIN_PX - view.bottom;
    }
  }

  #end(): Range {
    const range = new Range();
    range.selectNodeContents(this.editor.current!);
    range.collapse(false);
    return range;
  }

  #select(range: Range): void {
    this.editor.current!.focus();
    setSelection(range);
  }
}

function setSelection({ startContainer, startOffset, endContainer, endOffset }: Range): void {
  getSelection()?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
}
