import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { normalizeNeedle } from '../../shell/textFind.ts';
import { type MarkdownBlock, splitMarkdownBlocks } from '../markdown/splitMarkdownBlocks.ts';
import type { ChatRenderItem, Transcript } from './chatRenderItems.ts';

/** In characters. A longer answer would stop the page for a visible moment if it were parsed and laid out at once. */
const LONG_ANSWER_LENGTH = 8000;
const PART_LENGTH = 4000;
/** What one px of height holds in a panel of ordinary width. */
const CHARACTERS_PER_PX = 4;

type AnswerPart = readonly MarkdownBlock[];

/** The items are made anew with every message, and a text is cut only once. */
const knownParts = new WeakMap<Readonly<UiMessage>, { content: string; parts: AnswerPart[] }>();

/**
 * Gives each part of a long answer a row of its own, so that the transcript draws only what is near the view. An answer
 * that is on the screen in one piece, because it has streamed there, stays so.
 */
export function splitLongAnswers(
  items: readonly ChatRenderItem[],
  { messagesById }: Transcript,
  isDrawnWhole: (id: string) => boolean,
): ChatRenderItem[] {
  const rows: ChatRenderItem[] = [];
  for (const item of items) {
    const message = messagesById.peek(item.id);
    if (!message || !isLongAnswer(message) || isDrawnWhole(item.id)) {
      rows.push(item);
      continue;
    }
    const parts = partsOf(message);
    for (const [index, blocks] of parts.entries()) {
      const length = blocks.reduce((sum, { text }) => sum + text.length, 0);
      rows.push({
        ...item,
        id: index === 0 ? item.id : `${item.id}/${index}`,
        answerPart: blocks,
        estimatedHeight: Math.ceil(length / CHARACTERS_PER_PX),
        mergeWithPreviousAssistant: item.mergeWithPreviousAssistant || index > 0,
        showAssistantRoleLabel: item.showAssistantRoleLabel && index === 0,
        showAssistantGroupCopy: item.showAssistantGroupCopy && index === parts.length - 1,
      });
    }
  }
  return rows;
}

/** The row of the message that holds the text; the message's first one when the text reaches across two. */
export function findRowOfText(
  items: readonly ChatRenderItem[],
  messageId: string | null,
  text: string,
): string | null {
  const needle = normalizeNeedle(text);
  const row = items.find(
    (item) =>
      item.messageId === messageId &&
      item.answerPart?.some((block) => normalizeNeedle(block.text).includes(needle)),
  );
  return row?.id ?? messageId;
}

function isLongAnswer({ role, type, streaming, content }: Readonly<UiMessage>): boolean {
  return content.length > LONG_ANSWER_LENGTH && type === 'text' && role === 'assistant' && !streaming;
}

function partsOf(message: Readonly<UiMessage>): AnswerPart[] {
  const { content } = message;
  const known = knownParts.get(message);
  if (known?.content === content) return known.parts;
  const parts: MarkdownBlock[][] = [[]];
  let length = 0;
  for (const block of splitMarkdownBlocks(content, true)) {
    if (length > 0 && length + block.text.length > PART_LENGTH) {
      parts.push([]);
      length = 0;
    }
    parts.at(-1)!.push(block);
    length += block.text.length;
  }
  knownParts.set(message, { content, parts });
  return parts;
}
