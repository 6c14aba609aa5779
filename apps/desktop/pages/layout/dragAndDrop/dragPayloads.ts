/*
 * Packs a dragged tab or panel for other windows and unpacks it there, along two paths: JSON in
 * the browser's drag data and a stash found by token. At the start the drag is stashed first, and
 * the form that comes back, which holds the token, is what gets written. A receiver matches it by
 * type on the way and merges in the stashed records; the source clears the stash at the end.
 */
import {
  type CrossWindowPanelDragPayload,
  type CrossWindowTabDragPayload,
  clearPanelDragState,
  clearTabDragState,
  makeDragToken,
  normalizePanelDragState,
  normalizeTabDragState,
  readPanelDragState,
  readTabDragState,
  stashPanelDragState,
  stashTabDragState,
} from '../../stores/windows/dragState.ts';
import { parseStoredJson } from '../../stores/windows/textStores.ts';

/** A dragged tab or panel in the form in which other windows learn of it. */
export type CarriedDrag =
  | { dragKind: 'tab'; tabPayload: CrossWindowTabDragPayload }
  | { dragKind: 'panel'; panelPayload: CrossWindowPanelDragPayload };

type DragData = Pick<DataTransfer, 'types' | 'getData'>;

/**
 * Keep the types in lower case: setData lower-cases its format, and listsDragType compares
 * exactly. The distinct prefixes tell the two kinds apart in plain text.
 */
const FORMATS = {
  tab: { mime: 'application/x-korvash-layout-tab', textPrefix: 'korvash-tab:' },
  panel: { mime: 'application/x-korvash-layout-panel', textPrefix: 'korvash-panel:' },
};

export function payloadOf(drag: CarriedDrag): CrossWindowTabDragPayload | CrossWindowPanelDragPayload {
  return drag.dragKind === 'tab' ? drag.tabPayload : drag.panelPayload;
}

/** Puts the whole payload into the shared store and answers the slim form; the whole one when the store is full. */
export function stashDrag(drag: CarriedDrag): CarriedDrag {
  const stateToken = makeDragToken(drag.dragKind);
  const { sourceClientId, sourcePanelId, kind } = payloadOf(drag);
  // The slim form holds identity and token only; a tab adds its tabId below. If stashing fails,
  // the untouched drag is returned without this new token.
  const slim = { sourceClientId, sourcePanelId, kind, stateToken };
  if (drag.dragKind === 'panel') {
    return stashPanelDragState(stateToken, drag.panelPayload) ? { ...drag, panelPayload: slim } : drag;
  }
  const { tabId } = drag.tabPayload;
  return stashTabDragState(stateToken, drag.tabPayload) ? { ...drag, tabPayload: { ...slim, tabId } } : drag;
}

/** The stash supplies the records, the carried payload the identity. */
export function completeDrag(drag: CarriedDrag): CarriedDrag {
  // The carried payload is spread last, so its fields win over stashed ones of the same name; a
  // stash that yields null or undefined adds nothing.
  const { stateToken = '' } = payloadOf(drag);
  return drag.dragKind === 'tab'
    ? { ...drag, tabPayload: { ...readTabDragState(stateToken), ...drag.tabPayload } }
    : { ...drag, panelPayload: { ...readPanelDragState(stateToken), ...drag.panelPayload } };
}

/**
 * Pass the drag that stashDrag returned, not the one given to it: only the former has the token.
 */
export function clearStash(drag: CarriedDrag): void {
  const clear = drag.dragKind === 'tab' ? clearTabDragState : clearPanelDragState;
  clear(payloadOf(drag).stateToken ?? '');
}

/**
 * Call this during dragstart, the only time the browser lets drag data be written.
 */
export function writeDragData(data: DataTransfer, drag: CarriedDrag): void {
  const { mime, textPrefix } = FORMATS[drag.dragKind];
  const json = JSON.stringify(payloadOf(drag));
  data.effectAllowed = 'move';
  data.setData(mime, json);
  data.setData('text/plain', textPrefix + json);
}

/** The types can be read all along the way, the texts only at the drop. */
export function listsDragType(data: DragData, { dragKind }: CarriedDrag): boolean {
  return data.types.includes(FORMATS[dragKind].mime);
}

export function readDragData(data: DragData): CarriedDrag | null {
  const panelPayload = normalizePanelDragState(readJson(data, FORMATS.panel));
  if (panelPayload) return { dragKind: 'panel', panelPayload };
  const tabPayload = normalizeTabDragState(readJson(data, FORMATS.tab));
  return tabPayload && { dragKind: 'tab', tabPayload };
}

function readJson(data: DragData, { mime, textPrefix }: typeof FORMATS.tab): unknown {
  const text = data.getData('text/plain');
  // getData answers an empty string for an absent format, hence || and not ??. From the text
  // 'korvash-tab:{"tabId":"a"}' the tab format takes '{"tabId":"a"}', while the panel format gets
  // null.
  return parseStoredJson(
    data.getData(mime) || (text.startsWith(textPrefix) ? text.slice(textPrefix.length) : null),
  );
}
