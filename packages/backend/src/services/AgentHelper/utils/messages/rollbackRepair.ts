import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { TokenManager } from '../../TokenManager.ts';
import { isNormalUserRound } from './userRounds.ts';

export interface RollbackRepairOptions {
  /** The newest tool results, whose full text the model gets back, as that of the calls between them. */
  pruneToolWindow?: number;
  /** The rounds that every compaction leaves behind its summary. */
  protectedNormalRounds?: number;
}

interface RepairedHistory {
  messages: readonly ChatMessage[];
  changed: boolean;
}

/** Takes back the pruning and compaction that a cut history no longer needs. */
export function sanitizeCompressionAfterRollback(
  messages: readonly ChatMessage[],
  { pruneToolWindow = 10, protectedNormalRounds = 2 }: RollbackRepairOptions = {},
): RepairedHistory {
  const unpruned = clearPruneFlagsInTail(messages, Math.max(0, pruneToolWindow));
  const repaired = removeInvalidTailCompactionMarkers(unpruned.messages, Math.max(1, protectedNormalRounds));
  return { messages: repaired.messages, changed: unpruned.changed || repaired.changed };
}

function clearPruneFlagsInTail(messages: readonly ChatMessage[], toolWindow: number): RepairedHistory {
  const labelled: number[] = [];
  let toolMessageCount = 0;
  for (let index = messages.length - 1; index >= 0 && toolMessageCount < toolWindow; index--) {
    const message = messages[index]!;
    if (message.type === 'tool') toolMessageCount++;
    if (TokenManager.hasPruneLabel(message)) labelled.push(index);
  }
  if (labelled.length === 0) return { messages, changed: false };
  const unpruned = [...messages];
  for (const index of labelled) unpruned[index] = cloneWithoutPruneFlag(messages[index]!);
  return { messages: unpruned, changed: true };
}

function cloneWithoutPruneFlag(message: ChatMessage): ChatMessage {
  const { [TokenManager.PRUNE_FLAG_KEY]: _, ...additionalKwargs } = message.data.additional_kwargs ?? {};
  return TokenManager.cloneMessageWithPatch(message, { additionalKwargs });
}

/**
 * Removes the newest summaries as long as too few rounds follow them: the model sees again what they stood for, and an
 * older summary that still holds becomes the beginning of its view.
 */
function removeInvalidTailCompactionMarkers(
  messages: readonly ChatMessage[],
  protectedNormalRounds: number,
): RepairedHistory {
  const invalid = new Set<ChatMessage>();
  let roundCount = 0;
  for (let index = messages.length - 1; index >= 0 && roundCount < protectedNormalRounds; index--) {
    const message = messages[index]!;
    if (TokenManager.hasLastCompactionFlag(message)) invalid.add(message);
    else if (isNormalUserRound(message)) roundCount++;
  }
  if (invalid.size === 0) return { messages, changed: false };
  return { messages: messages.filter((message) => !invalid.has(message)), changed: true };
}
