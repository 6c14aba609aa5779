import type { ChatHistoryEntry } from '@tovrel/shared/chat/chatSessions.ts';
import { normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import type { Mention } from './mentionTags.ts';

const MAX_SUGGESTIONS = 10;
const PASS_CHAT_NAMES = ['[spec] pass chat', 'pass chat', 'past chat', 'chat history'];

/** An entry of the "@" menu: a mention, or the way to the picker of chats. */
export type MentionSuggestion = (Mention | { type: 'pass-chat-spec'; name: string; id?: never }) & {
  preview?: string;
};

/** The menu has texts of its own for it. */
const PASS_CHAT_ENTRY: MentionSuggestion = { type: 'pass-chat-spec', name: 'Pass Chat' };

/** The candidates that hold the query: those that begin with it first, then the shorter ones. */
export function rankMentionSuggestions(candidates: readonly Mention[], query: string): MentionSuggestion[] {
  const needle = query.toLowerCase();
  const lateness = ({ name }: Mention) => Number(!name.toLowerCase().startsWith(needle));
  const matches = candidates
    .filter(({ name }) => name.toLowerCase().includes(needle))
    .sort(
      (a, b) => lateness(a) - lateness(b) || a.name.length - b.name.length || a.name.localeCompare(b.name),
    );
  const offersChats = PASS_CHAT_NAMES.some((name) => name.includes(needle));
  return [...(offersChats ? [PASS_CHAT_ENTRY] : []), ...matches].slice(0, MAX_SUGGESTIONS);
}

/** `unit` is the word for messages. */
export function toPassChatSuggestion(session: ChatHistoryEntry, unit: string): MentionSuggestion {
  const name = normalizeSessionTitleText(session.title).replace(/\s+/g, ' ');
  return { type: 'pass-chat', id: session.id, name, preview: formatPassChatMeta(session, unit) };
}

/** A page's first such format takes tens of milliseconds to make. */
let dateAndTime: Intl.DateTimeFormat | undefined;

function formatPassChatMeta({ updatedAt, messagesCount }: ChatHistoryEntry, unit: string): string {
  dateAndTime ??= new Intl.DateTimeFormat(undefined, { dateStyle: 'short', timeStyle: 'medium' });
  const time = new Date(updatedAt);
  return `${Number.isNaN(time.getTime()) ? 'Unknown time' : dateAndTime.format(time)} · ${messagesCount} ${unit}`;
}
