import { computed, type IComputedValue, untracked } from 'mobx';
import { normalizeNeedle } from '../shell/textFind.ts';
import type { UiChatSession } from '../stores/chat/UiChatSession.ts';

/**
 * The ids of the text messages that hold the query, in transcript order. The finished messages are scanned once for
 * each version of the list; a streamed chunk has only its own message looked at again.
 */
export function findInChat(session: UiChatSession | null, query: string): IComputedValue<readonly string[]> {
  const needle = normalizeNeedle(query);
  const matches = (content: string) => normalizeNeedle(content).includes(needle);
  const candidates = computed(() => {
    if (!session || !needle) return [];
    void session.renderListVersion;
    return untracked(() =>
      session.messageIds.flatMap((id) => {
        const message = session.messagesById.peek(id);
        if (message?.type !== 'text') return [];
        if (message.streaming)
          return { id, growing: computed(() => matches(session.messagesById.get(id)?.content ?? '')) };
        return matches(message.content) ? { id, growing: undefined } : [];
      }),
    );
  });
  return computed(() => candidates.get().flatMap(({ id, growing }) => (growing?.get() === false ? [] : id)));
}
