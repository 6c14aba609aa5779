import { parseTerminalScopedFilePath } from './terminalScopedFilePath.ts';

/** A whole mention, such as `[MENTION_TAB:#web-01##ssh-4#]`: its kind and its one or two fields. */
const MENTION_TOKEN_REGEX = /\[MENTION_(SKILL|TAB|FILE|IMAGE|PASS_CHAT):#(.+?)(?:##(.+?))?#\]/g;
/** A mention that may be cut anywhere behind its first character, as at the end of a shortened title. */
const MENTION_FRAGMENT_REGEX =
  /\[MENTION_(SKILL|TAB|FILE|IMAGE|PASS_CHAT):#([^#\]\r\n]+)(?:##([^#\]\r\n]*))?(?:#\])?/g;

/** The text with each mention in the words that a person reads. */
export function renderMentionText(content: string): string {
  const display = (_token: string, kind: string, first: string, second?: string) =>
    mentionToText(kind, first, second);
  return content.replace(MENTION_TOKEN_REGEX, display).replace(MENTION_FRAGMENT_REGEX, display);
}

/** A chat's title as lists and tabs show it. Titles are made of the first message, mentions and all. */
export function normalizeSessionTitleText(title: string): string {
  return renderMentionText(title).trim() || 'Untitled';
}

function mentionToText(kind: string, first: string, second: string | undefined): string {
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
function getFileDisplayName(rawPath: string): string {
  const path = parseTerminalScopedFilePath(rawPath)?.filePath ?? rawPath.trim();
  return path.split(/[/\\]/).at(-1) || path || rawPath;
}

function decodeMentionComponent(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    // A title that was cut inside an escape is still better shown than not.
    return value;
  }
}
