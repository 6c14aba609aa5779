import type { TranscriptPart, UiMessage } from '@tovrel/shared/chat/chatView.ts';

/** So much JSON costs the host and the page a few milliseconds each, in which nothing else moves. */
const PART_CHARS = 2 * 1024 * 1024;

/** The messages before the given one, as many as make a part and at least one. Where that is not found, the last ones. */
export function takeTranscriptPart(
  messages: readonly UiMessage[],
  beforeId: string | null,
  partChars = PART_CHARS,
): TranscriptPart {
  const place = messages.findLastIndex(({ id }) => id === beforeId);
  const end = place === -1 ? messages.length : place;
  let start = end;
  for (let chars = 0; start > 0 && chars < partChars; start--) {
    chars += JSON.stringify(messages[start - 1]).length;
  }
  return { messages: messages.slice(start, end), earlierCount: start };
}
