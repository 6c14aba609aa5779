import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { hasAnyNormalUserInputTag } from '../../messageTags.ts';
import { TokenManager } from '../../TokenManager.ts';

/**
 * Whether a message opens a round of its own: a request that the user did not insert into a running one. A compaction
 * summary may quote such a request and is none.
 */
export function isNormalUserRound(message: ChatMessage): boolean {
  if (message.type !== 'human' || TokenManager.hasLastCompactionFlag(message)) return false;
  return hasAnyNormalUserInputTag(message.data.content);
}
