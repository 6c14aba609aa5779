import { logger } from '@tovrel/shared/util/logger.ts';
import {
  getNativeFilePathResolver,
  hasFileSystemPanelDragPayloadType,
  hasNativeFileDragType,
  resolveTerminalDropPathsForTarget,
} from '../../filesystem/dragPayload.ts';

const log = logger('Terminal');

/** Files that are dropped on the element have their paths typed into the tab. */
export function attachFileDrop(terminalId: string, element: HTMLElement, signal: AbortSignal): void {
  const onFiles = (type: 'dragover' | 'drop', handle: (drag: DataTransfer) => void) => {
    const listener = (event: DragEvent) => {
      const drag = event.dataTransfer;
      if (!drag || !(hasFileSystemPanelDragPayloadType(drag) || hasNativeFileDragType(drag))) return;
      event.preventDefault();
      event.stopPropagation();
      handle(drag);
    };
    element.addEventListener(type, listener, { capture: true, signal });
  };
  onFiles('dragover', (drag) => {
    drag.dropEffect = 'copy';
  });
  onFiles('drop', (drag) => {
    const paths = resolveTerminalDropPathsForTarget(drag, terminalId, getNativeFilePathResolver());
    if (paths.length > 0) log.inBackground('Typing paths', korvash.terminal.writePaths(terminalId, paths));
  });
}
