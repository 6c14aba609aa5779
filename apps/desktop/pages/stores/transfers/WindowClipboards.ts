import type { FileTransferMode } from '@tovrel/shared/terminals/fileTransfers.ts';
import { makeAutoObservable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';

/** Entries of one tab's machine that were copied or cut in a file panel. */
export interface FileSystemClipboardState {
  mode: FileTransferMode;
  sourceTerminalId: string;
  sourcePaths: string[];
  /** For counts and for the conflict check of a paste; not always one a path. */
  itemNames: string[];
  sourceBasePath: string;
  /** Milliseconds since the epoch. */
  createdAt: number;
}

/** What the user has copied or selected in this window; no other window sees it. */
export class WindowClipboards {
  fileSystemClipboard: FileSystemClipboardState | null = null;
  terminalSelections: Readonly<Record<string, string>> = {};

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  setFileSystemClipboard(state: Partial<FileSystemClipboardState> | null): void {
    this.fileSystemClipboard = state && cloneFileSystemClipboardState(state);
  }

  clearFileSystemClipboard(): void {
    this.fileSystemClipboard = null;
  }

  setTerminalSelection(terminalId: string, text: string): void {
    this.terminalSelections = { ...this.terminalSelections, [terminalId]: text };
  }

  getTerminalSelection(terminalId: string): string {
    return this.terminalSelections[terminalId] ?? '';
  }
}

function cloneFileSystemClipboardState(state: Partial<FileSystemClipboardState>): FileSystemClipboardState {
  return {
    mode: state.mode === 'move' ? 'move' : 'copy',
    sourceTerminalId: state.sourceTerminalId ?? '',
    sourcePaths: state.sourcePaths?.filter(Boolean) ?? [],
    itemNames: [...(state.itemNames ?? [])],
    sourceBasePath: state.sourceBasePath || '.',
    createdAt: Number.isFinite(state.createdAt) ? state.createdAt! : Date.now(),
  };
}
