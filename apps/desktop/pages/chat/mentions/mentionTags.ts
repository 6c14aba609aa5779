import {
  type MentionToken,
  mentionTokenToText,
  splitMentions,
  truncateMentionDisplayText,
  writeMentionToken,
} from '@tovrel/shared/chat/mentionText.ts';

/** Something that a message can refer to. */
export interface Mention {
  type: 'skill' | 'terminal' | 'file' | 'pass-chat';
  /** The skill's name, the tab's or the chat's title, or the path. */
  name: string;
  /** Of the tab or the chat. */
  id?: string;
}

const TONES = { TAB: 'accent', SKILL: 'agent', PASS_CHAT: 'success', FILE: 'neutral', IMAGE: 'neutral' };

/** How a token looks, in a message and in the composer alike. */
export function mentionLook(token: MentionToken) {
  const title = mentionTokenToText(token);
  return { title, text: truncateMentionDisplayText(title), tone: TONES[token.kind] };
}

export function toMentionToken({ type, name, id = '' }: Mention): MentionToken {
  if (type === 'terminal') return { kind: 'TAB', first: name, second: id };
  if (type !== 'pass-chat') return { kind: type === 'skill' ? 'SKILL' : 'FILE', first: name };
  return { kind: 'PASS_CHAT', first: id, second: encodeURIComponent(name.toWellFormed() || 'Chat') };
}

/**
 * Whether the agent will read the token as this one value. Fields are not escaped, so a remote file's name could
 * otherwise end its token and open another that names a local file. The token is tried twice in a row, since a field
 * that ends in "#" reaches into the next one.
 */
export function readsBack(token: MentionToken): boolean {
  const text = writeMentionToken(token);
  const parts = splitMentions(text + text);
  const isSame = (part: string | MentionToken) =>
    typeof part !== 'string' && part.first === token.first && part.second === token.second;
  const isTrimmed = token.kind !== 'FILE' || token.first === token.first.trim();
  return parts.length === 2 && parts.every(isSame) && isTrimmed && !text.includes('[MENTION_', 1);
}
