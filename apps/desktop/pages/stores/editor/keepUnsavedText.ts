import { autorun } from 'mobx';
import { parseStoredJson, windowStore } from '../windows/textStores.ts';
import type { FileEditorStore } from './FileEditorStore.ts';

const STORAGE_KEY = 'korvash.unsavedText';
/** The text can be a megabyte long. */
const PAUSE_MS = 500;

/** Puts back the unsaved text of a page that has crashed and is loaded anew, and keeps it from then on. */
export function keepUnsavedText(editor: FileEditorStore): void {
  editor.restoreSnapshot(parseStoredJson(windowStore.get(STORAGE_KEY)));
  const save = () =>
    editor.dirty
      ? windowStore.set(STORAGE_KEY, JSON.stringify(editor.captureSnapshot()))
      : windowStore.remove(STORAGE_KEY);
  autorun(save, { delay: PAUSE_MS });
}
