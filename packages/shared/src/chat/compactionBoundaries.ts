import type { UiMessage } from './chatView.ts';

/** The id without surrounding blanks; empty for anything that is no usable id. */
export function normalizeBoundaryBackendId(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/**
 * Puts every compaction marker at its anchor: right before its target message or, when it names none, right after
 * its previous one. Markers whose anchor is gone disappear, and so do repeated ones. The host and every window apply
 * this one rule, so their lists agree; applied to its own result it changes nothing.
 */
export function normalizeCompactionBoundaryMarkers(messages: UiMessage[]): UiMessage[] {
  const markers = messages.filter(isBoundaryMarker);
  if (markers.length === 0) return messages;

  const placed = messages.filter((message) => !isBoundaryMarker(message));
  const placedKeys = new Set<string>();
  for (const marker of markers) {
    const anchors = boundaryAnchors(marker);
    const key =
      anchors.summaryId || anchors.targetId || anchors.previousId || marker.backendMessageId || marker.id;
    if (placedKeys.has(key)) continue;
    const position = findMarkerPosition(placed, anchors);
    if (position === undefined) continue;
    placed.splice(position, 0, asMarker(marker));
    placedKeys.add(key);
  }
  return placed;
}

export function isBoundaryMarker(message: UiMessage): boolean {
  return message.type === 'compaction_boundary';
}

interface BoundaryAnchors {
  targetId: string;
  previousId: string;
  summaryId: string;
}

/** The backend ids that a marker holds on to; empty where it names none. */
export function boundaryAnchors({ metadata }: UiMessage): BoundaryAnchors {
  return {
    targetId: normalizeBoundaryBackendId(metadata?.compactionBoundaryTargetBackendMessageId),
    previousId: normalizeBoundaryBackendId(metadata?.compactionBoundaryPreviousBackendMessageId),
    summaryId: normalizeBoundaryBackendId(metadata?.compactionBoundarySummaryBackendMessageId),
  };
}

function findMarkerPosition(messages: UiMessage[], { targetId, previousId }: BoundaryAnchors) {
  const anchorId = targetId || previousId;
  if (!anchorId) return undefined;
  const anchor = messages.findIndex((message) => message.backendMessageId === anchorId);
  if (anchor === -1) return undefined;
  if (targetId) return anchor;
  // Markers that follow the same message keep their order instead of changing places each time.
  let position = anchor + 1;
  while (position < messages.length && follows(messages[position]!, previousId)) position++;
  return position;
}

function follows(message: UiMessage, previousId: string): boolean {
  if (!isBoundaryMarker(message)) return false;
  const anchors = boundaryAnchors(message);
  return !anchors.targetId && anchors.previousId === previousId;
}

/** The marker itself when it is in order already, so that an unchanged message stays the same object. */
function asMarker(marker: UiMessage): UiMessage {
  if (marker.role === 'system' && marker.content === '' && marker.streaming === false) return marker;
  return { ...marker, role: 'system', content: '', streaming: false };
}
