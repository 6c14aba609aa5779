import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { type DragEvent, useState } from 'react';
import {
  type DragData,
  encodeFileSystemPanelDragPayload,
  FILESYSTEM_PANEL_DRAG_MIME,
  hasFileSystemPanelDragPayloadType,
  hasNativeFileDragType,
} from './dragPayload.ts';
import type { FileBrowser } from './state/FileBrowser.ts';

/** Rows of a local tab leave as files where the desktop shell can do that; all others carry a payload of our own. */
export function handleRowDragStart(event: DragEvent, browser: FileBrowser, entry: FileSystemEntry): void {
  const { tab, currentPath } = browser;
  const dragged = browser.entriesAt(entry);
  if (tab.config.type === 'local' && korvash.system.startFileDrag) {
    event.preventDefault();
    korvash.system.startFileDrag(dragged.map(({ path }) => path));
    return;
  }
  const entries = dragged.map(({ name, path, isDirectory, size }) => ({
    name,
    path,
    isDirectory,
    ...(Number.isFinite(size) && { size: Math.max(0, Math.floor(size)) }),
  }));
  const payload = {
    version: 1,
    sourceTerminalId: tab.id,
    sourceBasePath: currentPath || '.',
    entries,
  } as const;
  event.dataTransfer.setData(FILESYSTEM_PANEL_DRAG_MIME, encodeFileSystemPanelDragPayload(payload));
  event.dataTransfer.effectAllowed = 'copyMove';
}

/**
 * Makes a list a place to drop rows and files on: a row with `data-folder` takes them into that directory, everything else
 * into the one that is shown. Other drags pass untouched.
 */
export function useEntryDropTarget(onDrop: (drag: DragData, folder?: string) => void) {
  /** The directory under the drag; empty for the one that is shown. */
  const [hotFolder, setHotFolder] = useState<string>();
  const letIn = (event: DragEvent) => {
    if (!isAccepted(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    setHotFolder(folderUnder(event) ?? '');
  };
  const dropTarget = {
    'data-drop-hot': hotFolder === '' || undefined,
    onDragEnter: letIn,
    onDragOver: letIn,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setHotFolder(undefined);
    },
    onDrop(event: DragEvent) {
      if (!isAccepted(event)) return;
      event.preventDefault();
      setHotFolder(undefined);
      onDrop(event.dataTransfer, folderUnder(event));
    },
  };
  return { hotFolder, dropTarget };
}

function folderUnder({ target }: DragEvent): string | undefined {
  return (target as Element).closest<HTMLElement>('[data-folder]')?.dataset.folder;
}

function isAccepted({ dataTransfer }: DragEvent): boolean {
  return hasFileSystemPanelDragPayloadType(dataTransfer) || hasNativeFileDragType(dataTransfer);
}
