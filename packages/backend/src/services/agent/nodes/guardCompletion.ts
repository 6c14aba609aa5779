/*
 * Decides whether a run ends after an answer, and passes that on as completionGuardDecision in the
 * state. The checks run from cheap to costly: the limit of continuations, tool calls, unfinished
 * background work, queued insertions, and at last an audit by the thinking model. When the audit
 * finds the task unfinished, a second question to that model yields an instruction, which is added
 * as a human message for the next pass. Failures of either question are absorbed, but a stop by
 * the user is passed on.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isStop } from '../../../util/async/abort.ts';
import { CONTINUE_INSTRUCTION_TAG } from '../../AgentHelper/messageTags.ts';
import {
  buildUnfinishedExecCommandContinueInstruction,
  buildUnfinishedFileTransferContinueInstruction,
} from '../../AgentHelper/prompts/backgroundWorkNotices.ts';
import {
  createTaskCompletionDecisionUserPrompt,
  createTaskContinueInstructionUserPrompt,
  TASK_COMPLETION_DECISION_SCHEMA,
  TASK_CONTINUE_INSTRUCTION_SCHEMA,
} from '../../AgentHelper/prompts/decisionPrompts.ts';
import { normalizeLogReason } from '../logReason.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import {
  appendQueuedInsertionMessagesForContinue,
  emitRemoveMessageIfPresent,
} from '../run/queuedInsertions.ts';
import { askThinkingModel } from '../run/sideDecisions.ts';
import { createHumanMessage } from '../toolCalls/toolMessages.ts';

/** How often the audit may send the model back to work in one run. */
const TASK_COMPLETION_GUARD_MAX_CONTINUES = 1;

/**
 * Asked for because the model has already summed up once, in the answer that the audit turned
 * down.
 */
const SUMMARY_REMINDER =
  '- Once finished, please re-provide a full complete summary again, disregarding the previous summary.';
const GENERIC_INSTRUCTION =
  'Continue the task. Re-check unmet requirements, choose the next best tool/approach, execute it, and verify result.';

const log = logger('AgentService_v2', 'task_guard');

type CompletionDecision = { is_fully_completed: boolean; reason: string };

/** Lets an answer without tool calls end the run only when nothing is left to do. */
export async function guardCompletion(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const { messages, guardContinueCount } = state;
  // With a limit of 1, the first refusal by the audit raises the count from 0 to 1, and the next
  // answer that gets here ends the run without another audit. This comes before the other checks,
  // so background work and insertions are not looked at then either.
  if (guardContinueCount >= TASK_COMPLETION_GUARD_MAX_CONTINUES) {
    log.info(
      `Continue limit reached (${guardContinueCount}). Forcing completion (sessionId=${run.sessionId}).`,
    );
    return end(messages);
  }
  const history = withoutTrailingInput(messages);
  const answer = history.at(-1);
  if (!answer) return end(messages);
  // An answer with tool calls is not a final one, so there is nothing to audit.
  if (answer.data.tool_calls?.length) return goOn(history);

  const reminder = remindOfBackgroundWork(run);
  if (reminder) {
    emitRemoveMessageIfPresent(run, messages.at(-1));
    // Reminders and insertions go on without raising guardContinueCount; the limit counts just
    // what the audit has sent back.
    return goOn([...history, reminder]);
  }
  // Asked before the audit, because a message that is waiting makes the run go on anyway and
  // spares the model call.
  const early = appendQueuedInsertionMessagesForContinue(run, history, answer);
  if (early.inserted) return goOn(early.messages);

  const decision = await auditCompletion(run, history);
  if (decision.is_fully_completed) {
    // The audit is awaited, and a message may have been queued meanwhile. Without this second look
    // the run would end over it.
    const late = appendQueuedInsertionMessagesForContinue(run, history, answer);
    if (late.inserted) return goOn(late.messages);
    log.info(`Completion confirmed. reason=${normalizeLogReason(decision.reason)}`);
    return end(history);
  }
  log.info(`Triggered continue. reason=${normalizeLogReason(decision.reason)}`);
  // The count goes up in the same update that adds the instruction, so each continuation by the
  // audit is counted once.
  const instruction = appendTaskGuardSummaryReminder(await generateInstruction(run, history, decision));
  return {
    ...goOn([...history, createContinueMessage(instruction, 'continue_instruction')]),
    guardContinueCount: guardContinueCount + 1,
  };
}

function end(messages: readonly ChatMessage[]): AgentStateUpdate {
  return { messages, pendingToolCalls: [], completionGuardDecision: 'end' };
}

function goOn(messages: readonly ChatMessage[]): AgentStateUpdate {
  return { messages, pendingToolCalls: [], completionGuardDecision: 'continue' };
}

/**
 * The audit judges the last message as the model's answer, so a trailing message of another type
 * must not stand in its place. Just one is removed; an empty history comes back as it is.
 */
function withoutTrailingInput(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const last = messages.at(-1);
  if (!last || last.type === 'ai') return messages;
  log.warn(`The history ends with a message of type ${last.type}, which is left out.`);
  return messages.slice(0, -1);
}

/** Sends the model back to work that it left running; each item is named once. */
function remindOfBackgroundWork({ runtime, sessionId, agentRunId }: AgentRun): ChatMessage | undefined {
  if (!agentRunId) return undefined;
  const { unfinishedBackgroundExecCommandProvider, unfinishedBackgroundFileTransferProvider } = runtime.hooks;
  // Commands go first, and transfers are asked for just when no command is left, so one reminder
  // speaks of one kind of work.
  const commands = unfinishedBackgroundExecCommandProvider?.(sessionId, agentRunId) ?? [];
  if (commands.length > 0) {
    const instruction = buildUnfinishedExecCommandContinueInstruction(commands);
    return createContinueMessage(instruction, 'unfinished_background_exec_command_guard');
  }
  const transfers = unfinishedBackgroundFileTransferProvider?.(sessionId, agentRunId) ?? [];
  if (transfers.length > 0) {
    const instruction = buildUnfinishedFileTransferContinueInstruction(transfers);
    return createContinueMessage(instruction, 'unfinished_background_file_transfer_guard');
  }
  return undefined;
}

/**
 * The tag marks the text for the model, while input_kind records which check has sent it.
 */
function createContinueMessage(instruction: string, inputKind: string): ChatMessage {
  return createHumanMessage(CONTINUE_INSTRUCTION_TAG + instruction, { input_kind: inputKind });
}

/** An audit that cannot be made counts as passed: it never keeps a run alive. */
async function auditCompletion(run: AgentRun, history: readonly ChatMessage[]): Promise<CompletionDecision> {
  try {
    return await askThinkingModel(
      run,
      [...history, createTaskCompletionDecisionUserPrompt()],
      TASK_COMPLETION_DECISION_SCHEMA,
      'task_completion_guard',
      run.signal,
    );
  } catch (error) {
    // A stop has to leave this function as an error. Taken for a failed audit, it would count as a
    // completed task.
    if (isStop(error, run.signal)) {
      log.info('Abort trigger received during completion audit.');
      throw error;
    }
    log.info('Completion audit unavailable. fallback=end.');
    return { is_fully_completed: true, reason: 'Completion audit unavailable' };
  }
}

/**
 * Replays the audit as a conversation: its question, the verdict as the model's own answer, then
 * the request for an instruction. The model can so build on the reason it gave. If that fails, the
 * run still goes on, with the generic text.
 */
async function generateInstruction(
  run: AgentRun,
  history: readonly ChatMessage[],
  decision: CompletionDecision,
): Promise<string> {
  try {
    const { continue_instruction } = await askThinkingModel(
      run,
      [
        ...history,
        createTaskCompletionDecisionUserPrompt(),
        { type: 'ai', data: { content: JSON.stringify(decision) } },
        createTaskContinueInstructionUserPrompt({ completionReason: decision.reason }),
      ],
      TASK_CONTINUE_INSTRUCTION_SCHEMA,
      'task_continue_instruction',
      run.signal,
    );
    return continue_instruction;
  } catch (error) {
    if (isStop(error, run.signal)) {
      log.info('Abort trigger received during continue-instruction generation.');
      throw error;
    }
    log.info('Continue instruction generation unavailable. use generic instruction.');
    return GENERIC_INSTRUCTION;
  }
}

/**
 * Adds the reminder once, even if the model has already written it into its instruction. An
 * instruction of blanks alone becomes just the reminder, so the message is not left without
 * content.
 */
function appendTaskGuardSummaryReminder(instruction: string): string {
  const text = instruction.trim();
  if (text.includes(SUMMARY_REMINDER)) return text;
  return text ? `${text}\n${SUMMARY_REMINDER}` : SUMMARY_REMINDER;
}
