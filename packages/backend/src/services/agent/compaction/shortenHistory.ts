import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { COMPACTION_PROTECTED_NORMAL_USER_ROUNDS, tryCompactHistory } from './historyCompaction.ts';

/**
 * Makes a history shorter that a provider has refused as too long, in the way that costs the model least: it hides older
 * results and long calls, sums up older rounds, at last those of the newest requests, and hides the newest result. Answers
 * the very list that was given when only the user's own words are left.
 */
export async function shortenHistory(
  run: AgentRun,
  messages: readonly ChatMessage[],
): Promise<readonly ChatMessage[]> {
  const labelled = TokenManager.labelOlderHalf(messages, 1);
  if (labelled) return labelled;
  for (let rounds = COMPACTION_PROTECTED_NORMAL_USER_ROUNDS; rounds >= 0; rounds--) {
    const compacted = await tryCompactHistory(run, messages, rounds);
    if (compacted.changed) return compacted.messages;
  }
  return TokenManager.labelOlderHalf(messages, 0) ?? messages;
}
