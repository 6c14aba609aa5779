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

/** The properties that make an element a place to drop rows and files on. Other drags pass untouched. */
export function useEntryDropTarget(onDrop: (drag: DragData) => void) {
  const [isExplorerDropHot, setHot] = useState(false);
  const letIn = (event: DragEvent) => {
    if (!isAccepted(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    setHot(true);
  };
  return {
    'data-drop-hot': isExplorerDropHot || undefined,
    onDragEnter: letIn,
    onDragOver: letIn,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setHot(false);
    },
    onDrop(event: DragEvent) {
      if (!isAccepted(event)) return;
      event.preventDefault();
      setHot(false);
      onDrop(event.dataTransfer);
    },
  };
}

function isAccepted({ dataTransfer }: DragEvent): boolean {
  return hasFileSystemPanelDragPayloadType(dataTransfer) || hasNativeFileDragType(dataTransfer);
}
