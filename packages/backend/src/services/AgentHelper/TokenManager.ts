import type { ChatContent, ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

const CHARS_PER_TOKEN = 4;
/** Tokens that must be hidden at once before a label is written, so that small gains do not rewrite the history. */
const PRUNE_MINIMUM = 20_000;
/** Tokens kept free for the model's answer, and of a small window the share. */
const OUTPUT_RESERVE = 10_000;
const OUTPUT_RESERVE_SHARE = 0.25;
const PRUNE_PROTECTED_TOOLS: readonly string[] = ['skill'];
const RECENT_TOOL_MESSAGES_TO_PROTECT = 10;
const PRUNE_FLAG_KEY = '_korvashPrune';
const LAST_COMPACTION_FLAG_KEY = 'last_compaction';
const PRUNED_CONTENT_PLACEHOLDER = '[Content Pruned by TokenManager]';
/** Shorter texts of a call say more than the note in their place would save. */
const LONG_ARGUMENT_CHARS = 1000;

export interface PruneResult {
  /** The very list that was given when nothing was labelled. */
  messages: readonly ChatMessage[];
  newlyTaggedCount: number;
  /** Labelled messages in the returned list. */
  totalTaggedCount: number;
  /** The size of what this call found to hide, also when it was too little to do so. */
  estimatedPrunedTokens: number;
  changed: boolean;
}

export interface MessagePatch {
  content?: ChatContent;
  /** Takes the place of the whole record. */
  additionalKwargs?: Record<string, unknown>;
}

/**
 * Keeps conversations inside a model's context window by estimates from text lengths. It only labels old tool results
 * and calls with long arguments; the request view shows a placeholder for them, and the history keeps their full text.
 */
export const TokenManager = {
  PRUNE_FLAG_KEY,
  LAST_COMPACTION_FLAG_KEY,
  PRUNED_CONTENT_PLACEHOLDER,

  estimate(content: ChatContent): number {
    return Math.round(measureContent(content) / CHARS_PER_TOKEN);
  },

  charsIn(tokens: number): number {
    return tokens * CHARS_PER_TOKEN;
  },

  estimateMessages(messages: readonly ChatMessage[]): number {
    const measureCalls = ({ data }: ChatMessage) =>
      data.tool_calls?.length ? JSON.stringify(data.tool_calls.map(({ args }) => args)).length : 0;
    return messages.reduce(
      (sum, message) =>
        sum +
        TokenManager.estimate(message.data.content) +
        Math.round(measureCalls(message) / CHARS_PER_TOKEN),
      0,
    );
  },

  /** An unknown limit, given as 0, never overflows. */
  isOverflow(currentTokens: number, maxTokens: number): boolean {
    const reserve = Math.min(OUTPUT_RESERVE, maxTokens * OUTPUT_RESERVE_SHARE);
    return maxTokens > 0 && currentTokens > maxTokens - reserve;
  },

  /** Whether an answer has ended where the window does. Providers count a few tokens more or less. */
  isFull(currentTokens: number, maxTokens: number): boolean {
    return maxTokens > 0 && currentTokens >= maxTokens * 0.99;
  },

  hasPruneLabel(message: ChatMessage | undefined): boolean {
    return message?.data?.additional_kwargs?.[PRUNE_FLAG_KEY] === true;
  },

  /** Whether the message is the summary that a compaction has put in place of older history. */
  hasLastCompactionFlag(message: ChatMessage | undefined): boolean {
    return message?.data?.additional_kwargs?.[LAST_COMPACTION_FLAG_KEY] === true;
  },

  countLeadingSystemMessages(messages: readonly ChatMessage[]): number {
    const index = messages.findIndex(({ type }) => type !== 'system');
    return index === -1 ? messages.length : index;
  },

  /** Where the part of the history begins that a model still sees, behind the leading system messages. */
  getPruneWindowStartIndex(messages: readonly ChatMessage[]): number {
    return Math.max(
      messages.findLastIndex(TokenManager.hasLastCompactionFlag),
      TokenManager.countLeadingSystemMessages(messages),
    );
  },

  /** Labels the older tool results and long calls when that frees enough. */
  applyPruneLabels(messages: readonly ChatMessage[]): PruneResult {
    const alreadyTaggedCount = TokenManager.countTaggedMessages(messages);
    const candidates = findPruneCandidates(messages, RECENT_TOOL_MESSAGES_TO_PROTECT);
    const estimatedPrunedTokens = TokenManager.estimateMessages(candidates.map((index) => messages[index]!));
    if (estimatedPrunedTokens <= PRUNE_MINIMUM) {
      return {
        messages,
        newlyTaggedCount: 0,
        totalTaggedCount: alreadyTaggedCount,
        estimatedPrunedTokens,
        changed: false,
      };
    }
    return {
      messages: label(messages, candidates),
      newlyTaggedCount: candidates.length,
      totalTaggedCount: alreadyTaggedCount + candidates.length,
      estimatedPrunedTokens,
      changed: true,
    };
  },

  /**
   * Labels the older half of the tool results and long calls that a model still sees, whatever that frees: for a history
   * that a provider has refused as too long. Nothing when there are none but the protected newest results.
   */
  labelOlderHalf(
    messages: readonly ChatMessage[],
    protectedCount: number,
  ): readonly ChatMessage[] | undefined {
    const candidates = findPruneCandidates(messages, protectedCount);
    if (candidates.length === 0) return undefined;
    return label(messages, candidates.slice(Math.floor(candidates.length / 2)));
  },

  countTaggedMessages(messages: readonly ChatMessage[]): number {
    return messages.filter(TokenManager.hasPruneLabel).length;
  },

  /** What a model sees of a labelled message. */
  hidePruned(message: ChatMessage): ChatMessage {
    const { content, tool_calls } = message.data;
    if (message.type !== 'ai')
      return TokenManager.cloneMessageWithPatch(message, { content: describePruned(content) });
    const calls = tool_calls?.map((call) => ({
      ...call,
      args: hideLongTexts(call.args) as typeof call.args,
    }));
    return { ...message, data: { ...message.data, ...(calls && { tool_calls: calls }) } };
  },

  /** The way to another content or other marks: messages themselves never change. */
  cloneMessageWithPatch(message: ChatMessage, patch: MessagePatch): ChatMessage {
    const { content = message.data.content, additionalKwargs = message.data.additional_kwargs } = patch;
    return {
      ...message,
      data: { ...message.data, content, ...(additionalKwargs && { additional_kwargs: additionalKwargs }) },
    };
  },
};

/** Characters of a content's texts. A picture counts by its part without the data, whose length says nothing. */
function measureContent(content: ChatContent): number {
  if (typeof content === 'string') return content.length;
  let length = 0;
  for (const part of content as readonly unknown[]) length += measurePart(part);
  return length;
}

function measurePart(part: unknown): number {
  if (typeof part === 'string') return part.length;
  if (typeof part !== 'object' || part === null) return 0;
  if ('text' in part && typeof part.text === 'string') return part.text.length;
  if (!('image_url' in part)) return 0;
  const { image_url: _, ...description } = part;
  return JSON.stringify(description).length;
}

function label(messages: readonly ChatMessage[], indexes: readonly number[]): readonly ChatMessage[] {
  const labelled = [...messages];
  for (const index of indexes) {
    const message = messages[index]!;
    const additionalKwargs = { ...message.data.additional_kwargs, [PRUNE_FLAG_KEY]: true };
    labelled[index] = TokenManager.cloneMessageWithPatch(message, { additionalKwargs });
  }
  return labelled;
}

function describePruned(content: ChatContent): string {
  return `${PRUNED_CONTENT_PLACEHOLDER} Original length: ~${TokenManager.estimate(content)} tokens.`;
}

function hideLongTexts(value: unknown): unknown {
  if (typeof value === 'string') return isLong(value) ? describePruned(value) : value;
  if (Array.isArray(value)) return value.map(hideLongTexts);
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, hideLongTexts(part)]));
}

function holdsLongText(value: unknown): boolean {
  if (typeof value === 'string') return isLong(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(holdsLongText);
}

function isLong(text: string): boolean {
  return text.length > LONG_ARGUMENT_CHARS;
}

/** The unlabelled tool results and long calls behind the newest results, newest first. */
function findPruneCandidates(messages: readonly ChatMessage[], protectedCount: number): number[] {
  const start = TokenManager.getPruneWindowStartIndex(messages);
  const candidates: number[] = [];
  let toolMessageCount = 0;
  for (let index = messages.length - 1; index >= start; index--) {
    const message = messages[index]!;
    if (message.type === 'tool') toolMessageCount++;
    if (toolMessageCount <= protectedCount || TokenManager.hasPruneLabel(message)) continue;
    const { name = '', tool_calls } = message.data;
    const canBeHidden =
      message.type === 'tool' ? !PRUNE_PROTECTED_TOOLS.includes(name) : holdsLongText(tool_calls);
    if (canBeHidden) candidates.push(index);
  }
  return candidates;
}
