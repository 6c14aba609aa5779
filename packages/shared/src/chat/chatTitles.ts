import type { UiMessage } from './chatView.ts';

/** The title of a conversation that has no user message yet. */
export const NEW_CHAT_TITLE = 'New Chat';

/** The whole first user message on one line. */
export function buildAutoSessionTitle(content: string): string {
  return content.replace(/\s+/g, ' ').trim() || NEW_CHAT_TITLE;
}

/** The title once the user has written `content`: the first message names a chat that nobody has named. */
export function titleAfterInput(title: string, before: readonly UiMessage[], content: string): string {
  const isNamed = title !== NEW_CHAT_TITLE || before.some(({ role }) => role === 'user');
  return isNamed ? title : buildAutoSessionTitle(content);
}

/** The title once the messages from `index` on are gone: it goes with the message that it was made of. */
export function titleAfterCut(title: string, messages: readonly UiMessage[], index: number): string {
  const first = messages.findIndex(({ role }) => role === 'user');
  const isMadeOfIt = first >= index && title === buildAutoSessionTitle(messages[first]!.content);
  return isMadeOfIt ? NEW_CHAT_TITLE : title;
}
