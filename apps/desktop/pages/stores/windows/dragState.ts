/*
 * Lets one window describe a dragged tab or panel so that another can read it, with the shared
 * store in between. Unknown input is rebuilt field by field by a normalizer, which runs before a
 * stash writes and again after a read, so neither side relies on the other's shape. A token picks
 * the entry, under separate prefixes for tabs and panels. An entry stays until it is cleared by
 * its token or swept away with the rest.
 */
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import {
  isPanelKind,
  makeLayoutId,
  normalizePanelTabBinding,
  type PanelKind,
  type PanelTabBinding,
} from '../../layout/tree/LayoutTree.ts';
import { type FileEditorSnapshot, normalizeFileEditorSnapshot } from '../editor/fileEditorSnapshot.ts';
import {
  normalizeWindowingTerminalTabSnapshot,
  normalizeWindowingTerminalTabSnapshots,
  type WindowingTerminalTabSnapshot,
} from './terminalTabSnapshots.ts';
import { keyOf, parseStoredJson, sharedStore } from './textStores.ts';

const TAB_DRAG_STATE_KEY_PREFIX = 'korvash.tabDragState.';
const PANEL_DRAG_STATE_KEY_PREFIX = 'korvash.panelDragState.';

interface DragSource {
  sourceClientId: string;
  sourcePanelId: string;
  kind: PanelKind;
  /** Names the full payload in the shared store. */
  stateToken?: string;
}

export interface CrossWindowTabDragPayload extends DragSource {
  tabId: string;
  terminalTab?: WindowingTerminalTabSnapshot;
}

export interface CrossWindowPanelDragPayload extends DragSource {
  tabBinding?: PanelTabBinding;
  terminalTabs?: WindowingTerminalTabSnapshot[];
  fileEditorSnapshot?: FileEditorSnapshot;
}

export function makeDragToken(kind: 'tab' | 'panel'): string {
  return `${kind}-drag-${makeLayoutId('state')}`;
}

/**
 * Null without a valid source or with a blank tabId. A terminalTab that does not normalize is just
 * left out, and the drag still counts.
 */
export function normalizeTabDragState(value: unknown): CrossWindowTabDragPayload | null {
  const given = asRecord(value);
  const source = normalizeDragSource(given);
  const tabId = trimmedText(given.tabId);
  if (!source || !tabId) return null;
  const terminalTab = normalizeWindowingTerminalTabSnapshot(given.terminalTab);
  return { ...source, tabId, ...(terminalTab && { terminalTab }) };
}

/**
 * Only the source is required: the binding, the tab list and the editor snapshot each drop out
 * alone when invalid.
 */
export function normalizePanelDragState(value: unknown): CrossWindowPanelDragPayload | null {
  const given = asRecord(value);
  const source = normalizeDragSource(given);
  if (!source) return null;
  const tabBinding = normalizePanelTabBinding(given.tabBinding);
  const terminalTabs = normalizeWindowingTerminalTabSnapshots(given.terminalTabs);
  const fileEditorSnapshot = normalizeFileEditorSnapshot(given.fileEditorSnapshot);
  return {
    ...source,
    ...(tabBinding && { tabBinding }),
    ...(terminalTabs && { terminalTabs }),
    ...(fileEditorSnapshot && { fileEditorSnapshot }),
  };
}

/**
 * dragStash and the normalizers are hoisted, but the prefix constants are not, so both of these
 * calls have to stay below them.
 */
export const {
  stash: stashTabDragState,
  read: readTabDragState,
  clear: clearTabDragState,
} = dragStash(TAB_DRAG_STATE_KEY_PREFIX, normalizeTabDragState);

export const {
  stash: stashPanelDragState,
  read: readPanelDragState,
  clear: clearPanelDragState,
} = dragStash(PANEL_DRAG_STATE_KEY_PREFIX, normalizePanelDragState);

export function clearAllDragStates(): void {
  const prefixes = [TAB_DRAG_STATE_KEY_PREFIX, PANEL_DRAG_STATE_KEY_PREFIX];
  // keys() returns a finished array, so removing entries during the loop skips none. Drags stashed
  // by other windows go too.
  for (const key of sharedStore.keys())
    if (prefixes.some((prefix) => key.startsWith(prefix))) sharedStore.remove(key);
}

/** Holds the full payload of a drag where the window under the pointer can read it before the drop. */
function dragStash<Payload>(prefix: string, normalize: (value: unknown) => Payload | null) {
  return {
    stash(token: string, payload: Payload): boolean {
      const key = keyOf(prefix, token);
      // The rebuilt copy is what gets stored, not the payload itself: for terminal tabs this takes
      // the credential fields out of the config and its nested objects.
      const normalized = normalize(payload);
      return key !== null && normalized !== null && sharedStore.set(key, JSON.stringify(normalized));
    },
    read(token: string): Payload | null {
      const key = keyOf(prefix, token);
      // A missing entry or broken JSON arrives as undefined, which the normalizer answers with
      // null.
      return key === null ? null : normalize(parseStoredJson(sharedStore.get(key)));
    },
    clear(token: string): void {
      const key = keyOf(prefix, token);
      if (key !== null) sharedStore.remove(key);
    },
  };
}

/**
 * Both ids must be non-blank and the kind a known one, else the whole payload fails; a blank
 * stateToken is merely omitted.
 */
function normalizeDragSource(given: PlainObject): DragSource | null {
  const sourceClientId = trimmedText(given.sourceClientId);
  const sourcePanelId = trimmedText(given.sourcePanelId);
  const stateToken = trimmedText(given.stateToken);
  if (!sourceClientId || !sourcePanelId || !isPanelKind(given.kind)) return null;
  return { sourceClientId, sourcePanelId, kind: given.kind, ...(stateToken && { stateToken }) };
}
