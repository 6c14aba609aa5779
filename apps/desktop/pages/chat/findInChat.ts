import { compareShallow, computed, type IComputedValue, untracked } from 'mobx';
import { normalizeNeedle } from '../shell/textFind.ts';
import type { UiChatSession } from '../stores/chat/UiChatSession.ts';

/** A text message as the find reads it: in lower case, and observed only while it grows. */
interface SearchedText {
  id: string;
  text: string | IComputedValue<string>;
}

/** Read once for each version of the list, however many letters are typed; a streamed chunk renews only its own text. */
export function searchedTextsOf(session: UiChatSession | null): IComputedValue<readonly SearchedText[]> {
  return computed(() => {
    if (!session) return [];
    const { messageIds, messagesById } = session;
    void session.renderListVersion;
    const texts: SearchedText[] = [];
    const growing = (id: string) => computed(() => normalizeNeedle(messagesById.get(id)?.content));
    untracked(() => {
      for (const id of messageIds) {
        const message = messagesById.peek(id);
        if (message?.type !== 'text') continue;
        texts.push({ id, text: message.streaming ? growing(id) : normalizeNeedle(message.content) });
      }
    });
    return texts;
  });
}

/** The ids of the texts that hold the query, in transcript order. No chunk makes it scan the finished ones again. */
export function findInChat(
  texts: IComputedValue<readonly SearchedText[]>,
  query: string,
): IComputedValue<readonly string[]> {
  const needle = normalizeNeedle(query);
  const candidates = computed(() =>
    needle ? texts.get().filter(({ text }) => typeof text !== 'string' || text.includes(needle)) : [],
  );
  const missing = computed(
    () => candidates.get().filter(({ text }) => typeof text !== 'string' && !text.get().includes(needle)),
    { equals: compareShallow },
  );
  return computed(() => {
    const without = missing.get();
    return candidates
      .get()
      .filter((text) => !without.includes(text))
      .map(({ id }) => id);
  });
}
