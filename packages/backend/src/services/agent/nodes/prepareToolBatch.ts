import { randomUUID } from 'node:crypto';
import { endedInEmptyToolCallFinish } from '../../AgentHelper/utils/streaming/streamedResponse.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { ackQueuedInsertionMessagesInState } from '../run/queuedInsertions.ts';
import { chooseToolCalls } from '../toolCalls/toolBatches.ts';
import { cleanupModelToolCallMetadata } from '../toolCalls/toolMessages.ts';

/** Decides which calls of the model's answer run; the history keeps no trace of the others. */
export function prepareToolBatch({ messages }: AgentState, run: AgentRun): AgentStateUpdate {
  ackQueuedInsertionMessagesInState(run, messages);
  const answer = messages.at(-1);
  if (answer?.type !== 'ai') return { pendingToolCalls: [] };
  if (endedInEmptyToolCallFinish(answer)) {
    run.publish({
      type: 'alert',
      messageId: `malformed-tool-call-finish-${randomUUID()}`,
      message:
        'The model ended with a tool-call finish signal but did not provide tool-call payload or assistant text. Korvash stopped this turn after a non-stream fallback also failed to produce a usable response.',
      level: 'warning',
    });
    return { pendingToolCalls: [] };
  }
  // Calls whose arguments are cut off or misspelt run without any, so that the model learns of its mistake.
  const { tool_calls = [], invalid_tool_calls = [] } = answer.data;
  const pendingToolCalls = chooseToolCalls([...tool_calls, ...invalid_tool_calls]);
  cleanupModelToolCallMetadata(answer, pendingToolCalls);
  return { pendingToolCalls };
}
