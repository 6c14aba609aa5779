import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { imageNames } from './uiHistoryHelpers.ts';

/** The user's and the assistant's messages as a document for people and models to read. */
export function toReadableMarkdown(messages: readonly UiMessage[], title: string): string {
  const lines = [`# ${title || 'Conversation'}`, '', `Exported at: ${new Date().toISOString()}`, ''];
  let number = 0;
  for (const message of messages) {
    const body = getReadableMessageBody(message);
    if (!body) continue;
    number++;
    lines.push(`## ${number}. ${message.role === 'user' ? 'User' : 'Assistant'}`, '', body, '');
  }
  if (number === 0) lines.push('No user/assistant content found in frontend UI history.', '');
  return lines.join('\n');
}

/** The bodies alone, as one puts them on a clipboard. */
export function toReadableMarkdownFragment(messages: readonly UiMessage[]): string {
  return joinPieces(messages.map(getReadableMessageBody));
}

/** What a message says in a transcript; empty for one that has no place there. */
export function getReadableMessageBody(message: UiMessage): string {
  if (message.role === 'user') return describeUserInput(message);
  if (message.role === 'assistant') return joinPieces(describeAssistantMessage(message));
  return '';
}

function describeUserInput({ content, metadata }: UiMessage): string {
  const text = normalizeText(content);
  const images = imageNames(metadata?.inputImages);
  if (text || images.length === 0) return text;
  return ['Attached images:', ...images.map((name) => `- ${name}`)].join('\n');
}

function describeAssistantMessage({ type, content, metadata = {} }: UiMessage): string[] {
  switch (type) {
    case 'command':
      return [
        ...labelled('Command:', 'bash', content || metadata.command),
        ...labelled('Output:', 'text', metadata.output),
      ];
    case 'tool_call':
      return [
        `Tool: ${metadata.toolName || 'Tool Call'}`,
        ...labelled('Input:', 'text', content),
        ...labelled('Output:', 'text', metadata.output),
      ];
    case 'file_edit':
      return [
        `File Edit (${metadata.action || 'edited'})${metadata.filePath ? `: ${metadata.filePath}` : ''}`,
        ...labelled('Result:', 'text', metadata.output || content),
        ...labelled('Diff:', 'diff', metadata.diff),
      ];
    case 'sub_tool':
      return [
        `Sub Tool: ${metadata.subToolTitle || 'Sub Tool'}`,
        ...fenced('text', metadata.output || content),
      ];
    case 'compaction':
      return [
        `Compaction: ${metadata.subToolTitle || 'Compaction'}`,
        ...fenced('text', metadata.output || content),
      ];
    default:
      return [content];
  }
}

function labelled(label: string, language: string, text: string | undefined): string[] {
  const block = fenced(language, text);
  return block.length > 0 ? [label, ...block] : [];
}

function fenced(language: string, text: string | undefined): string[] {
  const body = normalizeText(text);
  // Text that holds a fence itself, as Markdown files do, needs a longer one around it.
  const runs = body.match(/`{3,}/g) ?? [];
  const fence = '`'.repeat(runs.reduce((longest, run) => Math.max(longest, run.length), 2) + 1);
  return body ? [fence + language, body, fence] : [];
}

/** Exactly one empty line stands between two pieces, also between a fence and its text. */
function joinPieces(pieces: string[]): string {
  return normalizeText(pieces.map(normalizeText).filter(Boolean).join('\n\n'));
}

function normalizeText(text: string | undefined): string {
  return (text ?? '').replace(/\r\n?/g, '\n').trim();
}
