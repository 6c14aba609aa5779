import {
  decodeMentionComponent,
  type MentionToken,
  splitMentions,
  writeMentionToken,
} from '@tovrel/shared/chat/mentionText.ts';
import { mentionLook, readsBack } from '../mentions/mentionTags.ts';

/** Follows a tag or a line end, so that the caret has a text to stand in behind it. */
export const CURSOR_MARKER = '\uFEFF';

export function isTag(node: Node | null | undefined): node is HTMLElement {
  return node instanceof HTMLElement && node.dataset.token !== undefined;
}

/** An element that the editor treats as one character. */
export function buildTag(token: MentionToken, look = mentionLook(token)): HTMLElement {
  const tag = document.createElement('span');
  const name = token.kind === 'PASS_CHAT' ? decodeMentionComponent(token.second ?? 'Chat') : token.first;
  Object.assign(tag, {
    className: 'chat-mention',
    contentEditable: 'false',
    title: look.title,
    textContent: look.text,
  });
  Object.assign(tag.dataset, { token: writeMentionToken(token), name, tone: look.tone });
  return tag;
}

/** The editor's content for a text with tokens. An image comes back as a file, the only kind that the agent reads. */
export function toEditorNodes(text: string): (Node | string)[] {
  return splitMentions(text).map((part) => {
    if (typeof part === 'string') return toPlainText(part);
    const token: MentionToken = part.kind === 'IMAGE' ? { kind: 'FILE', first: part.first } : part;
    return readsBack(token) ? buildTag(token, mentionLook(part)) : writeMentionToken(part);
  });
}

export function serializeEditor(editor: HTMLElement): string {
  let text = '';
  const endLine = () => {
    if (text && !text.endsWith('\n')) text += '\n';
  };
  const walk = (node: Node) => {
    if (node instanceof Text) text += node.data.replaceAll('\u00A0', ' ');
    else if (isTag(node)) text += node.dataset.token;
    else if (node instanceof HTMLBRElement) text += '\n';
    else {
      // The browser may wrap the later lines in blocks and leave the first one bare.
      const isBlock = node instanceof HTMLDivElement || node instanceof HTMLParagraphElement;
      if (isBlock) endLine();
      node.childNodes.forEach(walk);
      if (isBlock) endLine();
    }
  };
  walk(editor);
  // A line break at the very end only shows the caret the line that the one before it has begun.
  return text.replace(/\n$/, '').replaceAll(CURSOR_MARKER, '');
}

function toPlainText(text: string): string {
  return text.replaceAll('\u00A0', ' ').replaceAll(CURSOR_MARKER, '');
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
