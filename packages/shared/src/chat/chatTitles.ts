/** The title of a conversation that has no user message yet. */
export const NEW_CHAT_TITLE = 'New Chat';

/** The whole first user message on one line. */
export function buildAutoSessionTitle(content: string): string {
  return content.replace(/\s+/g, ' ').trim() || NEW_CHAT_TITLE;
}
