/*
 * Holds one map of banner flags, keyed by session and message, and gives its caller a reader and a
 * setter for the current session.
 */
import { useCallback, useEffect, useState } from 'react';
import type { UiChatSession } from '../../stores/chat/UiChatSession.ts';
import {
  type BannerFlags,
  type ChatBannerUiState,
  getChatBannerUiStateKey,
  mergeChatBannerUiState,
  pruneChatBannerUiStateForSession,
} from './chatBannerUiState.ts';

export interface BannerUiStateBinding {
  bannerUiState: BannerFlags | undefined;
  onBannerUiStateChange(messageId: string, patch: BannerFlags): void;
}

/** Keeps the flags of the banners of every session that the calling observer shows. */
export function useBannerUiState(session: UiChatSession | null) {
  const [state, setState] = useState<ChatBannerUiState>({});
  const sessionId = session?.id ?? '';
  const messageIds = session?.messageIds;
  // Without a session there are no ids to compare with, so nothing is pruned.
  useEffect(() => {
    if (messageIds) setState((state) => pruneChatBannerUiStateForSession(state, sessionId, messageIds));
  }, [sessionId, messageIds]);

  // Updates build on the latest state, so two changes before the next render both count.
  const change = useCallback(
    (messageId: string, patch: BannerFlags) =>
      setState((state) =>
        mergeChatBannerUiState(state, getChatBannerUiStateKey(sessionId, messageId), patch),
      ),
    [sessionId],
  );
  return { entryOf: (messageId: string) => state[getChatBannerUiStateKey(sessionId, messageId)], change };
}
