/** What the user did to one banner; an absent flag leaves the banner to its default. */
export interface BannerFlags {
  expanded?: boolean;
  showDetails?: boolean;
  isSkipping?: boolean;
}

/** The flags of a panel's banners, which outlive the rows that show them. */
export type ChatBannerUiState = Readonly<Record<string, BannerFlags | undefined>>;

export function getChatBannerUiStateKey(sessionId: string, messageId: string): string {
  return `${sessionId}::${messageId}`;
}

/** The same state when the patch changes nothing. */
export function mergeChatBannerUiState(
  state: ChatBannerUiState,
  key: string,
  patch: BannerFlags,
): ChatBannerUiState {
  const entry = state[key] ?? {};
  const changes = Object.entries(patch).some(([flag, value]) => entry[flag as keyof BannerFlags] !== value);
  return changes ? { ...state, [key]: { ...entry, ...patch } } : state;
}

/** Drops the entries of messages that have left this session; the same state when there are none. */
export function pruneChatBannerUiStateForSession(
  state: ChatBannerUiState,
  sessionId: string,
  messageIds: readonly string[],
): ChatBannerUiState {
  const prefix = getChatBannerUiStateKey(sessionId, '');
  const entries = Object.entries(state);
  const kept = entries.filter(
    ([key]) => !key.startsWith(prefix) || messageIds.includes(key.slice(prefix.length)),
  );
  return kept.length === entries.length ? state : Object.fromEntries(kept);
}
