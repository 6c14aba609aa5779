/*
 * Runs the cheaper remedy first: labelling old messages needs no model, and compaction is tried
 * just when there was nothing new to label. An empty update means that the history stays as it is.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import { buildDynamicRequestHistory } from '../../AgentHelper/utils/messages/requestHistory.ts';
import { tryCompactHistory } from '../compaction/historyCompaction.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { ackQueuedInsertionMessagesInState } from '../run/queuedInsertions.ts';
import { outdateTotalTokens } from './countedTokens.ts';

const log = logger('TokenManager');

/** Keeps the next request within the models' context: hides old tool results, or sums the older history up. */
export async function manageTokens(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const { messages, token_state: tokens } = state;
  ackQueuedInsertionMessagesInState(run, messages);
  // The estimate is made on the view that requests are built from, so messages that are already
  // hidden do not count again.
  const estimate = TokenManager.estimateMessages(buildDynamicRequestHistory(messages));
  // The larger figure decides: a count of 0 with an estimate of 90,000 is judged as 90,000.
  if (!TokenManager.isOverflow(Math.max(tokens.current_tokens, estimate), tokens.max_tokens)) return {};

  const pruned = TokenManager.applyPruneLabels(messages);
  if (pruned.changed) {
    log.info(
      `Labeled ${pruned.newlyTaggedCount} messages for dynamic pruning (~${pruned.estimatedPrunedTokens} tokens, sessionId=${run.sessionId})`,
    );
    return shortened(pruned.messages);
  }
  const compacted = await tryCompactHistory(run, messages);
  return compacted.changed ? shortened(compacted.messages) : {};
}

/**
 * The old count covers text that is now hidden, so it is reset both in the state and on the stored
 * answer.
 */
function shortened(messages: readonly ChatMessage[]): AgentStateUpdate {
  return { messages: outdateTotalTokens(messages), token_state: { current_tokens: 0 } };
}
