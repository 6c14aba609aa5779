import type { TranslationTable } from '../../shell/i18n/translations.ts';

export type UserNavDirection = 'previous' | 'next' | 'latest';

/** A user message, and its place among them from 1. */
export interface UserNavAnchor {
  id: string;
  index: number;
  total: number;
}

export function anchorFor(anchors: readonly string[], id: string | null | undefined): UserNavAnchor | null {
  const index = id ? anchors.indexOf(id) + 1 : 0;
  return id && index > 0 ? { id, index, total: anchors.length } : null;
}

/** Goes round at both ends; without a current message, backwards begins at the last and forwards at the first. */
export function resolveUserMessageNavTarget(
  anchors: readonly string[],
  currentId: string | null,
  direction: UserNavDirection,
): UserNavAnchor | null {
  const current = currentId ? anchors.indexOf(currentId) : -1;
  const index = { previous: Math.max(current, 0) - 1, next: (current + 1) % anchors.length, latest: -1 };
  return anchorFor(anchors, anchors.at(index[direction]));
}

export function describeUserNavPosition(
  anchors: readonly string[],
  targetId: string | null,
  texts: TranslationTable['chat']['navigation'],
): string {
  const anchor = anchorFor(anchors, targetId);
  if (anchor) return texts.at(anchor.index, anchor.total);
  return anchors.length > 0 ? texts.count(anchors.length) : '—';
}
