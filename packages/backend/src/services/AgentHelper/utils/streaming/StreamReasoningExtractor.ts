import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { extractText } from '../messages/messageText.ts';
import { choicesOf, type RawChunk } from '../messages/rawResponse.ts';

/** A tag that opens or, with a slash, closes a thinking section. */
export const THINKING_TAG_SCAN_RE = /<\s*(\/\s*)?(?:think|thinking|thought|antthinking)\s*>/gi;

/** No tag is longer, whatever blanks it holds; what follows a "<" in a command or a comparison soon is. */
const MAX_TAG_LENGTH = 32;

/** Where the provider puts the model's reasoning; decided once per stream, by the first reasoning that appears. */
type ReasoningMode = 'unknown' | 'raw_reasoning_content' | 'raw_reasoning_details' | 'tagged';

interface StreamPiece {
  /** Answer text to show now. */
  content: string;
  /** Reasoning to show now. */
  reasoning: string;
}

/** Splits one streamed answer into what the model says and what it thinks. */
export class StreamReasoningExtractor {
  #mode: ReasoningMode = 'unknown';
  #reasoning = '';
  /** Text that may be the start of a tag: a "<" and what followed it, without a ">" so far. */
  #held = '';
  #isThinking = false;

  processChunk(chunk: ChatMessage, rawChunk?: RawChunk): StreamPiece {
    const text = extractText(chunk.data.content);
    const { direct, fromDetails } = normalizeRawReasoning(rawChunk);
    if (this.#mode === 'unknown' && direct) this.#mode = 'raw_reasoning_content';
    if (this.#mode === 'unknown' && fromDetails) this.#mode = 'raw_reasoning_details';
    if (this.#mode === 'unknown' || this.#mode === 'tagged') return this.#readTaggedText(text);

    const reasoning = this.#mode === 'raw_reasoning_content' ? direct : fromDetails;
    this.#reasoning += reasoning;
    return { content: this.#takeHeld() + text, reasoning };
  }

  /** The answer text still held back; to be called after the last chunk. */
  flushPendingContent(): string {
    const held = this.#takeHeld();
    if (!this.#isThinking) return held;
    this.#reasoning += held;
    return '';
  }

  getReasoningContent(): string {
    return this.#reasoning;
  }

  #readTaggedText(text: string): StreamPiece {
    const { stable, carry } = splitStableAndCarryTagText(this.#takeHeld() + text);
    this.#held = carry;

    const piece: StreamPiece = { content: '', reasoning: '' };
    let position = 0;
    for (const tag of stable.matchAll(THINKING_TAG_SCAN_RE)) {
      piece[this.#isThinking ? 'reasoning' : 'content'] += stable.slice(position, tag.index);
      position = tag.index + tag[0].length;
      this.#mode = 'tagged';
      this.#isThinking = tag[1] === undefined;
    }
    piece[this.#isThinking ? 'reasoning' : 'content'] += stable.slice(position);
    this.#reasoning += piece.reasoning;
    return piece;
  }

  #takeHeld(): string {
    const held = this.#held;
    this.#held = '';
    return held;
  }
}

export function createStreamReasoningExtractor(): StreamReasoningExtractor {
  return new StreamReasoningExtractor();
}

/** Cuts before the last "<" when it may begin a tag: no ">" follows it so far. */
export function splitStableAndCarryTagText(text: string): { stable: string; carry: string } {
  const lastOpening = text.lastIndexOf('<');
  const isOpen = lastOpening >= 0 && text.indexOf('>', lastOpening) < 0;
  if (!isOpen || text.length - lastOpening >= MAX_TAG_LENGTH) return { stable: text, carry: '' };
  return { stable: text.slice(0, lastOpening), carry: text.slice(lastOpening) };
}

export function normalizeRawReasoning(rawChunk: RawChunk): { direct: string; fromDetails: string } {
  const delta = choicesOf(rawChunk)[0]?.delta;
  if (!isPlainObject(delta)) return { direct: '', fromDetails: '' };
  const direct = [delta.reasoning_content, delta.reasoning, delta.thinking].find(isNonEmptyText) ?? '';
  const details = Object.values(Object(delta.reasoning_details)).filter(isPlainObject);
  const fromDetails = details
    .filter((detail) => typeof detail.text === 'string')
    .sort((left, right) => indexOf(left) - indexOf(right))
    .map((detail) => detail.text)
    .join('');
  return { direct, fromDetails };
}

function indexOf({ index }: Record<string, unknown>): number {
  return typeof index === 'number' ? index : 0;
}

function isNonEmptyText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
