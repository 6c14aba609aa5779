/*
 * Keeps which of the user's own messages the navigation has reached. A step resolves the next
 * anchor from the current target and stores its id, from which the position text is derived; a new
 * session or a new last query clears it.
 */
import { untracked } from 'mobx';
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import type { UiChatSession } from '../../stores/chat/UiChatSession.ts';
import type { ChatMessageListHandle } from '../transcript/TranscriptViewport.ts';
import {
  describeUserNavPosition,
  resolveUserMessageNavTarget,
  type UserNavDirection,
} from './userNavigation.ts';

export type UserNavigation = ReturnType<typeof useUserNavigation>;

/** The walk through the user's own messages, for an observer to call. */
export function useUserNavigation(
  session: UiChatSession | null,
  list: RefObject<ChatMessageListHandle | null>,
) {
  const texts = useTexts().chat.navigation;
  const messageIds = session?.messageIds;
  // Read untracked, so that changes inside messages do not redraw the observer; a new messageIds
  // array renews the list.
  const anchors = useMemo(
    () => untracked(() => messageIds?.filter((id) => session?.messagesById.peek(id)?.role === 'user') ?? []),
    [session, messageIds],
  );
  const [targetId, setTargetId] = useState<string | null>(null);
  const [version, setVersion] = useState(0);

  // Of a long chat earlier queries may still come, which are no news.
  const latest = anchors.at(-1);
  const seen = useRef({ session, latest });
  useEffect(() => {
    // Only a changed last anchor counts: c becoming a, b, c keeps the target, while c, d clears it
    // if the list is near its bottom.
    const hasNewQuery = latest !== seen.current.latest && list.current?.isNearBottom();
    if (hasNewQuery || session !== seen.current.session) setTargetId(null);
    seen.current = { session, latest };
  }, [session, latest, list]);

  const handleUserNav = (direction: UserNavDirection) => {
    const anchor = resolveUserMessageNavTarget(anchors, targetId, direction);
    if (!anchor) return;
    setTargetId(anchor.id);
    // Rises even when the step resolves to the same id, so that a repeated step is still a change.
    setVersion(version + 1);
  };
  return { targetId, version, position: describeUserNavPosition(anchors, targetId, texts), handleUserNav };
}
