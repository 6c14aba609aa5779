import type { ChatContent, ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { mapChanged } from '../../../../util/mapChanged.ts';
import { TokenManager } from '../../TokenManager.ts';

const OMITTED_IMAGE_NOTE = '[Image content omitted because the target model does not support image inputs.]';

export interface ModelInputOptions {
  /** Images are taken out only when this is false: a model that was never probed may see them. */
  modelSupportsImage?: boolean;
}

// What a model is shown of a history. Every step hands back the very list it was given when nothing changes.

/** The view of a history that a model request carries. */
export function buildDynamicRequestHistory(
  messages: readonly ChatMessage[],
  options?: ModelInputOptions,
): readonly ChatMessage[] {
  return sanitizeModelInputMessages(applyPruneMaterialization(applyCompactionBoundary(messages)), options);
}

/** Leaves out what the newest compaction summary stands for. */
function applyCompactionBoundary(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const systemMessageCount = TokenManager.countLeadingSystemMessages(messages);
  const start = TokenManager.getPruneWindowStartIndex(messages);
  if (start === systemMessageCount) return messages;
  return [...messages.slice(0, systemMessageCount), ...messages.slice(start)];
}

function applyPruneMaterialization(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  return mapChanged(messages, (message) =>
    TokenManager.hasPruneLabel(message) ? TokenManager.hidePruned(message) : message,
  );
}

export function sanitizeModelInputMessages(
  messages: readonly ChatMessage[],
  { modelSupportsImage }: ModelInputOptions = {},
): readonly ChatMessage[] {
  if (modelSupportsImage !== false) return messages;
  return mapChanged(messages, (message) => {
    const { content, changed } = sanitizeMessageContentForTextOnlyModel(message.data.content);
    return changed ? TokenManager.cloneMessageWithPatch(message, { content }) : message;
  });
}

export function sanitizeMessageContentForTextOnlyModel(content: ChatContent): {
  content: ChatContent;
  changed: boolean;
} {
  if (!Array.isArray(content)) return { content, changed: false };
  const parts = content.filter((part) => !isImagePart(part));
  if (parts.length === content.length) return { content, changed: false };
  const texts = parts.map(textOf).filter((text) => text !== undefined);
  if (texts.length < parts.length) return { content: parts, changed: true };
  return { content: texts.join('').trim() || OMITTED_IMAGE_NOTE, changed: true };
}

function isImagePart(part: unknown): boolean {
  return isPlainObject(part) && part.type === 'image_url';
}

function textOf(part: unknown): string | undefined {
  if (typeof part === 'string') return part;
  return isPlainObject(part) && part.type === 'text' && typeof part.text === 'string' ? part.text : undefined;
}
