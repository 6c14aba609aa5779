import { TEXT_FILE_ENCODINGS, type TextFileEncoding } from '@tovrel/shared/terminals/files.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';

const FILE_EDITOR_MODES = ['idle', 'loading', 'text', 'image', 'pdf', 'error'] as const;

export type FileEditorMode = (typeof FILE_EDITOR_MODES)[number];

/** The editor's document as it travels to another window: text goes along, media is read again there. */
export interface FileEditorSnapshot {
  terminalId: string | null;
  /** The identity of that tab's machine, which outlives the tab. */
  machine?: string;
  filePath: string | null;
  mode: FileEditorMode;
  content: string;
  /** At the beginning when absent. */
  caret?: number;
  dirty: boolean;
  /** Some bytes of the file did not decode; the text must not be saved in any window. */
  lossy?: true;
  fileEncoding?: TextFileEncoding;
  /** Of the text that the file held when it was last read or saved. */
  savedChecksum?: number;
  errorMessage: string | null;
  statusMessage: string | null;
}

export const IDLE_FILE_EDITOR: FileEditorSnapshot = {
  terminalId: null,
  filePath: null,
  mode: 'idle',
  content: '',
  dirty: false,
  errorMessage: null,
  statusMessage: null,
};

/** Null for anything that is no snapshot. */
export function normalizeFileEditorSnapshot(value: unknown): FileEditorSnapshot | null {
  const given = asRecord(value);
  const mode = FILE_EDITOR_MODES.find((known) => known === given.mode);
  if (!mode) return null;
  const messages = {
    errorMessage: trimmedText(given.errorMessage) || null,
    statusMessage: trimmedText(given.statusMessage) || null,
  };
  if (mode === 'idle') return { ...IDLE_FILE_EDITOR, ...messages };
  const terminalId = trimmedText(given.terminalId);
  if (!terminalId || typeof given.filePath !== 'string' || !given.filePath.trim()) return null;
  const isText = mode === 'text';
  const fileEncoding = TEXT_FILE_ENCODINGS.find((known) => known === given.fileEncoding);
  const machine = trimmedText(given.machine);
  return {
    terminalId,
    ...(machine && { machine }),
    // Blanks around a name are part of it: without them a save would write another file.
    filePath: given.filePath,
    mode,
    content: isText && typeof given.content === 'string' ? given.content : '',
    ...(isText && typeof given.caret === 'number' && { caret: given.caret }),
    dirty: isText && given.dirty === true,
    ...(isText && given.lossy === true && { lossy: true }),
    ...(isText && fileEncoding && { fileEncoding }),
    ...(isText && typeof given.savedChecksum === 'number' && { savedChecksum: given.savedChecksum }),
    ...messages,
  };
}
