import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';

/** Marks an answer whose count covers more than models still see. */
const OUTDATED_COUNT_KEY = '_korvashOutdatedCount';

/** What the provider counted for the latest answer of the stored conversation; 0 when that says nothing any more. */
export function findLatestTotalTokens(messages: readonly ChatMessage[]): number {
  const latest = messages.findLast((message) => readTotalTokens(message) > 0);
  const isOutdated = latest?.data.additional_kwargs?.[OUTDATED_COUNT_KEY] === true;
  return latest && !isOutdated ? readTotalTokens(latest) : 0;
}

/**
 * For a history that has just been shortened. When the next request fails, the one after it would else be taken for too long
 * again, and each further one hide two more rounds.
 */
export function outdateTotalTokens(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const index = messages.findLastIndex((message) => readTotalTokens(message) > 0);
  if (index === -1) return messages;
  const latest = messages[index]!;
  const additionalKwargs = { ...latest.data.additional_kwargs, [OUTDATED_COUNT_KEY]: true };
  return messages.with(index, TokenManager.cloneMessageWithPatch(latest, { additionalKwargs }));
}

function readTotalTokens({ data: { usage_metadata: reported, additional_kwargs } }: ChatMessage): number {
  const usage = reported ?? additional_kwargs?.usage;
  return isPlainObject(usage) && typeof usage.total_tokens === 'number' ? usage.total_tokens : 0;
}
