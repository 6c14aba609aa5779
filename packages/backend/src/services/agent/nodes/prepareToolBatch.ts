import { randomUUID } from 'node:crypto';
import { getFinishReasons } from '../../AgentHelper/utils/streaming/finishReasons.ts';
import { endedInEmptyToolCallFinish } from '../../AgentHelper/utils/streaming/streamedResponse.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { ackQueuedInsertionMessagesInState } from '../run/queuedInsertions.ts';
import { chooseToolCalls } from '../toolCalls/toolBatches.ts';
import { cleanupModelToolCallMetadata } from '../toolCalls/toolMessages.ts';

/** What is said behind an answer that is not complete, by its finish reason. */
const CUT_OFF: Partial<Record<string, string>> = {
  length: 'The answer is incomplete: the model has reached its output limit. Ask it to go on.',
  content_filter: "The answer is incomplete: the provider's content filter has ended it.",
};

/** Without the reason, the model would make the same call again, up to the same limit. */
const CUT_OFF_CALL =
  'The call is cut off, since your answer has reached its output limit. Make a smaller one: write a long file, for example, in several parts.';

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
  // Calls whose arguments are cut off or misspelt are answered too, so that the model learns of its mistake.
  const { tool_calls = [], invalid_tool_calls = [] } = answer.data;
  const reasons = getFinishReasons(answer, []);
  const isCallCutOff = invalid_tool_calls.length > 0 && reasons.includes('length');
  const invalidCalls = invalid_tool_calls.map((call) =>
    isCallCutOff ? { ...call, error: CUT_OFF_CALL } : call,
  );
  const pendingToolCalls = chooseToolCalls([...tool_calls, ...invalidCalls]);
  cleanupModelToolCallMetadata(answer, pendingToolCalls);
  const cutOff = isCallCutOff
    ? 'The model has reached its output limit within a tool call, which was not run.'
    : pendingToolCalls.length === 0 && reasons.map((reason) => CUT_OFF[reason]).find(Boolean);
  if (cutOff) {
    run.publish({ type: 'alert', messageId: `cut-off-${randomUUID()}`, message: cutOff, level: 'warning' });
  }
  return { pendingToolCalls };
}
