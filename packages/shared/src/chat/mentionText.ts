import { parseTerminalScopedFilePath } from '../terminals/terminalScopedFilePath.ts';
import { percentDecoded } from '../util/percentDecoded.ts';

/**
 * A whole mention, such as `[MENTION_TAB:#web-01##ssh-4#]`: its kind and its one or two fields. One without an end is
 * matched without fields, and with the rest of its line, which can hold no whole one either: a pasted text with many
 * would stop the window for minutes.
 */
const MENTION_TOKEN_REGEX =
  /\[MENTION_(SKILL|TAB|FILE|IMAGE|PASS_CHAT):#(?:(?=.+?#\])(.+?)(?:##(.+?))?#\]|.+)/g;
/** A mention that may be cut anywhere behind its first character, as at the end of a shortened title. */
const MENTION_FRAGMENT_REGEX =
  /\[MENTION_(SKILL|TAB|FILE|IMAGE|PASS_CHAT):#([^#\]\r\n]+)(?:##([^#\]\r\n]*))?(?:#\])?/g;

const MENTION_DISPLAY_CHAR_LIMIT = 18;
const CHAT_PANEL_SESSION_TITLE_CHAR_LIMIT = 10;

export interface MentionToken {
  kind: 'SKILL' | 'TAB' | 'FILE' | 'IMAGE' | 'PASS_CHAT';
  first: string;
  second?: string;
}

export function writeMentionToken({ kind, first, second }: MentionToken): string {
  return `[MENTION_${kind}:#${first}${second === undefined ? '' : `##${second}`}#]`;
}

/**
 * The text with nothing in it that the agent would follow. A pasted log holds what strangers have sent to a server, and
 * must not have a file of this machine read to the model.
 */
export function quoteMentions(text: string): string {
  return text.replace(/\[(?=MENTION_[A-Z_]+:#)/g, '[\\');
}

/** The text as its plain runs and its tokens. A tab without an id names nothing, and stays text. */
export function splitMentions(content: string): (string | MentionToken)[] {
  const parts: (string | MentionToken)[] = [];
  let end = 0;
  for (const match of content.matchAll(MENTION_TOKEN_REGEX)) {
    const [token, kind, first, second] = match;
    if (first === undefined || (kind === 'TAB' && second === undefined)) continue;
    parts.push(content.slice(end, match.index), { kind: kind as MentionToken['kind'], first, second });
    end = match.index + token.length;
  }
  return [...parts, content.slice(end)].filter(Boolean);
}

/** The text with each mention in the words that a person reads. */
export function renderMentionText(content: string): string {
  const display = (token: string, kind: MentionToken['kind'], first?: string, second?: string) =>
    first === undefined ? token : mentionTokenToText({ kind, first, second });
  return content.replace(MENTION_TOKEN_REGEX, display).replace(MENTION_FRAGMENT_REGEX, display);
}

/** A chat's title as lists and tabs show it. Titles are made of the first message, mentions and all. */
export function normalizeSessionTitleText(title: string): string {
  return renderMentionText(title).trim() || 'Untitled';
}

/** The label of a chat's tab. */
export function formatChatPanelSessionTitle(title: string): string {
  const text = normalizeSessionTitleText(title);
  const limit = CHAT_PANEL_SESSION_TITLE_CHAR_LIMIT;
  return text.length > limit ? `${text.slice(0, limit)}...` : text;
}

/** Counts code points, so that no emoji is cut in two. */
export function truncateMentionDisplayText(value: string, limit = MENTION_DISPLAY_CHAR_LIMIT): string {
  const points = [...value];
  return points.length > limit ? `${points.slice(0, limit).join('')}...` : value;
}

export function mentionTokenToText({ kind, first, second }: MentionToken): string {
  const whole = second ? `${first}##${second}` : first;
  switch (kind) {
    case 'SKILL':
      return `@${whole}`;
    case 'TAB':
      return `@${first}`;
    case 'FILE':
      return getFileDisplayName(whole);
    case 'IMAGE':
      return second?.trim() || getFileDisplayName(first);
    default:
      return `@Pass Chat: ${second ? decodeMentionComponent(second) : 'Chat'}`;
  }
}

/** The last name of a path on any system; the whole path when it ends in a separator. */
export function getFileDisplayName(rawPath: string): string {
  const path = parseTerminalScopedFilePath(rawPath)?.filePath ?? rawPath.trim();
  return path.split(/[/\\]/).at(-1) || path || rawPath;
}

export function decodeMentionComponent(value: string): string {
  // A title that was cut inside an escape is still better shown than not.
  return percentDecoded(value) ?? value;
}
