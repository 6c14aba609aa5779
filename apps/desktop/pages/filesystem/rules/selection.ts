import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';

export interface EntrySelection {
  selectedPaths: readonly string[];
  /** Where a range starts. */
  selectionAnchorPath: string | null;
}

/** Shift asks for a `range`, Ctrl or Cmd for a `toggle`. */
export interface SelectionKeys {
  range?: boolean;
  toggle?: boolean;
}

export const NO_SELECTION: EntrySelection = { selectedPaths: [], selectionAnchorPath: null };

export function selectOnly(path: string): EntrySelection {
  return { selectedPaths: [path], selectionAnchorPath: path };
}

/** The entries that have these paths. It stops at the last one: every key of a filter selects the first of 50,000. */
export function pickByPath(
  entries: readonly FileSystemEntry[],
  paths: ReadonlySet<string>,
): FileSystemEntry[] {
  const picked: FileSystemEntry[] = [];
  for (const entry of entries) {
    if (picked.length === paths.size) break;
    if (paths.has(entry.path)) picked.push(entry);
  }
  return picked;
}

/** The selection after a click on `path`, one of the `shown` entries. */
export function selectByClick(
  { selectedPaths, selectionAnchorPath }: EntrySelection,
  shown: readonly FileSystemEntry[],
  path: string,
  { range, toggle }: SelectionKeys,
): EntrySelection {
  if (!range && !toggle) return selectOnly(path);
  const order = shown.map((entry) => entry.path);
  const anchor = range && selectionAnchorPath !== null ? order.indexOf(selectionAnchorPath) : -1;
  if (anchor >= 0) {
    const clicked = order.indexOf(path);
    const between = order.slice(Math.min(anchor, clicked), Math.max(anchor, clicked) + 1);
    return { selectedPaths: between, selectionAnchorPath };
  }
  if (!toggle) return selectOnly(path);
  const wanted = new Set(selectedPaths);
  if (!wanted.delete(path)) wanted.add(path);
  const kept = order.filter((other) => wanted.has(other));
  return kept.length > 0 ? { selectedPaths: kept, selectionAnchorPath: path } : NO_SELECTION;
}

/** What is left of a selection when only the `shown` entries remain. */
export function trimSelection(
  { selectedPaths, selectionAnchorPath }: EntrySelection,
  shown: readonly FileSystemEntry[],
): EntrySelection {
  if (selectedPaths.length === 0) return NO_SELECTION;
  const wanted = new Set([...selectedPaths, selectionAnchorPath ?? selectedPaths[0]]);
  const paths = new Set(pickByPath(shown, wanted).map(({ path }) => path));
  const kept = selectedPaths.filter((path) => paths.has(path));
  if (kept.length === 0) return NO_SELECTION;
  const anchorStays = selectionAnchorPath !== null && paths.has(selectionAnchorPath);
  return { selectedPaths: kept, selectionAnchorPath: anchorStays ? selectionAnchorPath : kept[0] };
}
