import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

export const FILESYSTEM_PANEL_DRAG_MIME = 'application/x-korvash-filesystem-items';

export interface FileSystemPanelDragEntry {
  name: string;
  path: string;
  isDirectory: boolean;
  size?: number;
}

/** What rows that are dragged out of a file panel carry. */
export interface FileSystemPanelDragPayload {
  version: 1;
  sourceTerminalId: string;
  sourceBasePath: string;
  entries: FileSystemPanelDragEntry[];
}

/** As much of a `DataTransfer` as is read here. Its data can be read at the drop only, its types all along. */
export interface DragData {
  types: readonly string[];
  files?: Iterable<File>;
  getData(type: string): string;
}

type NativeFilePathResolver = (file: File) => unknown;

export function encodeFileSystemPanelDragPayload(payload: FileSystemPanelDragPayload): string {
  return JSON.stringify(payload);
}

export function hasFileSystemPanelDragPayloadType(drag: DragData | null): boolean {
  return drag?.types.includes(FILESYSTEM_PANEL_DRAG_MIME) ?? false;
}

export function hasNativeFileDragType(drag: DragData | null): boolean {
  return drag?.types.includes('Files') ?? false;
}

/** Any program can start a drag of this type, so nothing in it is taken on trust. */
export function parseFileSystemPanelDragPayload(drag: DragData | null): FileSystemPanelDragPayload | null {
  if (!drag || !hasFileSystemPanelDragPayloadType(drag)) return null;
  let value: unknown;
  try {
    value = JSON.parse(drag.getData(FILESYSTEM_PANEL_DRAG_MIME));
  } catch {
    return null;
  }
  if (!isPlainObject(value) || value.version !== 1) return null;
  const sourceTerminalId = typeof value.sourceTerminalId === 'string' ? value.sourceTerminalId.trim() : '';
  const sourceBasePath = typeof value.sourceBasePath === 'string' ? value.sourceBasePath : '.';
  const entries = Array.isArray(value.entries) ? value.entries.flatMap(parseEntry) : [];
  if (!sourceTerminalId || entries.length === 0) return null;
  return { version: 1, sourceTerminalId, sourceBasePath, entries };
}

function parseEntry(value: unknown): FileSystemPanelDragEntry[] {
  if (!isPlainObject(value)) return [];
  const { name, path, size } = value;
  if (typeof name !== 'string' || typeof path !== 'string' || !name || !path) return [];
  const entry = { name, path, isDirectory: value.isDirectory === true };
  const hasSize = typeof size === 'number' && Number.isFinite(size);
  return [hasSize ? { ...entry, size: Math.max(0, Math.floor(size)) } : entry];
}

export function getNativeFilePathResolver(): NativeFilePathResolver {
  return korvash.system.getPathForFile;
}

export function normalizeNativeFilePath(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Where a dropped file lies on this machine; empty when that is not known. */
export function resolveNativeFilePath(file: File, resolver?: NativeFilePathResolver): string {
  const ownPath = normalizeNativeFilePath('path' in file && file.path);
  try {
    return normalizeNativeFilePath(resolver?.(file)) || ownPath;
  } catch {
    // The other files of the drop still count.
    return ownPath;
  }
}

export function collectUniquePaths(values: readonly unknown[]): string[] {
  return [...new Set(values.map(normalizeNativeFilePath))].filter(Boolean);
}

export function extractNativeDropFilePaths(
  drag: DragData | null,
  resolver?: NativeFilePathResolver,
): string[] {
  return collectUniquePaths(Array.from(drag?.files ?? [], (file) => resolveNativeFilePath(file, resolver)));
}

/** The paths that a drop types into a terminal. Those of another tab are never typed, nor the files beside them. */
export function resolveTerminalDropPathsForTarget(
  drag: DragData | null,
  targetTerminalId: string,
  resolver?: NativeFilePathResolver,
): string[] {
  const payload = parseFileSystemPanelDragPayload(drag);
  if (!payload) return extractNativeDropFilePaths(drag, resolver);
  const target = targetTerminalId.trim();
  if (target && target !== payload.sourceTerminalId) return [];
  return collectUniquePaths(payload.entries.map(({ path }) => path));
}
