/*
 * Either hands the run back to the model with late insertions, or closes it: stored UI history
 * first, then the debug history, then the done event. The returned completionGuardDecision tells
 * which.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import { redactToolCalls } from '../../redaction/redactToolCalls.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { appendQueuedInsertionMessagesForContinue } from '../run/queuedInsertions.ts';

const log = logger('AgentService_v2');

/** Ends the run, unless a notice has come that the model should still see. */
export function finishOutput({ messages }: AgentState, run: AgentRun): AgentStateUpdate {
  const last = messages.at(-1);
  // A trailing message that is not the model's is dropped, so the stored conversation ends with an
  // answer.
  const history = last && last.type !== 'ai' ? messages.slice(0, -1) : messages;
  const late = appendQueuedInsertionMessagesForContinue(run, history, last);
  if (late.inserted) {
    return { messages: late.messages, pendingToolCalls: [], completionGuardDecision: 'continue' };
  }
  const { runtime, sessionId, runId } = run;
  // A failed flush is just logged; otherwise the done event below would not be sent.
  try {
    runtime.services.uiHistoryService.flush(sessionId);
  } catch (error) {
    log.warn('Failed to flush UI history on done:', error);
  }
  run.publish({
    type: 'debug_history',
    history: history.map((message) => redactToolCalls(message, runtime.collaborators.automationManager)),
  });
  run.publish({ type: 'done' });
  if (runId) runtime.doneEmittedForRunIds.add(runId);
  return { messages: history, pendingToolCalls: [], completionGuardDecision: 'end' };
}
