/*
 * Turns a drop on the composer into paths to mention and pictures to attach. A drag from the file
 * system panel is recognised first and carries its own terminal id; otherwise the files come from
 * the system and count as local. Paths are ready at once, while pictures come as a promise,
 * because those of the panel must first be read through the bridge.
 */
import { encodeTerminalScopedFilePath } from '@tovrel/shared/terminals/terminalScopedFilePath.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import {
  type FileSystemPanelDragPayload,
  getNativeFilePathResolver,
  parseFileSystemPanelDragPayload,
  resolveNativeFilePath,
} from '../../filesystem/dragPayload.ts';
import { isRecognizedImageFile } from '../../shell/state/imageFiles.ts';
import type { AppStore } from '../../stores/AppStore.ts';

const log = logger('RichInput');

/** A drop as the composer takes it: pictures to attach, and paths to mention. */
interface DroppedFiles {
  paths: string[];
  images: Promise<File[]>;
}

/**
 * Reads the DataTransfer before anything is awaited, since the browser empties it once the drop
 * event is over.
 */
export function readDroppedFiles(drag: DataTransfer, store: AppStore): DroppedFiles {
  const payload = parseFileSystemPanelDragPayload(drag);
  if (payload) return readPanelDrop(payload, store);
  const files = [...drag.files];
  const localId = store.getPreferredLocalTerminalId() ?? '';
  // A file for which no path is found is left out before the encoding, so it yields no mention.
  const paths = files
    .filter((file) => !isRecognizedImageFile(file))
    .map((file) => resolveNativeFilePath(file, getNativeFilePathResolver()))
    .filter(Boolean)
    .map((path) => encodeTerminalScopedFilePath(localId, path));
  return { paths, images: Promise.resolve(files.filter(isRecognizedImageFile)) };
}

function readPanelDrop(
  { sourceTerminalId, entries }: FileSystemPanelDragPayload,
  store: AppStore,
): DroppedFiles {
  // Only pictures of a local terminal are attached. The same photo.png dragged from another kind
  // of terminal, or a folder of that name, becomes a path.
  const isLocal = store.getTerminalTab(sourceTerminalId)?.config.type === 'local';
  const pictures = entries.filter(
    ({ name, isDirectory }) => isLocal && !isDirectory && isRecognizedImageFile({ name }),
  );
  const others = entries.filter((entry) => !pictures.includes(entry));
  return {
    paths: others.map(({ path }) => encodeTerminalScopedFilePath(sourceTerminalId, path)),
    images: readPictures(sourceTerminalId, pictures),
  };
}

async function readPictures(
  terminalId: string,
  entries: FileSystemPanelDragPayload['entries'],
): Promise<File[]> {
  const files: File[] = [];
  // Read one after another, which keeps the order of the drop; a failed read is logged and costs
  // only that picture.
  for (const { name, path } of entries) {
    try {
      const { contentBase64, mimeType } = await korvash.filesystem.readFileBase64(terminalId, path);
      files.push(new File([Uint8Array.fromBase64(contentBase64)], name, { type: mimeType }));
    } catch (error) {
      log.error('Failed to attach dropped filesystem image:', error);
    }
  }
  return files;
}
