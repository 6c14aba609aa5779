/*
 * Puts a question to a side model and returns its answer as a value of the given schema. The
 * exported functions differ in which model they ask and in how the way of asking is found: from
 * the support flags of the binding, or fixed by the function. All of them end in decide, which
 * builds the question and runs it with retries. Only thinking decisions are traced, once per
 * decision and not per attempt.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { z } from 'zod';
import type { LlmTraceRecorder } from '../../observability/LlmTraceRecorder.ts';
import { redactText } from '../../redaction/redactText.ts';
import type { ChatModel } from './client/chatModel.ts';
import { invokeWithRetry, MODEL_RETRY_DELAYS_MS, MODEL_RETRY_MAX } from './client/modelRetry.ts';
import { type AskingWay, askModel, chooseAskingWay } from './modelQuestion.ts';

const log = logger('AgentService_v2');

export type DecisionKind = 'action' | 'thinking' | 'compaction';

/** The part of a session's model binding that decisions need. */
export interface DecisionModels {
  /**
   * Answers for each kind that has no model of its own.
   */
  model: ChatModel;
  actionModel?: ChatModel;
  thinkingModel?: ChatModel;
  compactionModel?: ChatModel;
  /**
   * The names of these fields matter: the model and its flags are looked up by putting the kind in
   * front of a fixed ending, so a new kind needs all three fields.
   */
  actionModelSupportsStructuredOutput: boolean;
  actionModelSupportsObjectToolChoice: boolean;
  thinkingModelSupportsStructuredOutput: boolean;
  thinkingModelSupportsObjectToolChoice: boolean;
  compactionModelSupportsStructuredOutput: boolean;
  compactionModelSupportsObjectToolChoice: boolean;
}

/** Where a decision's model call is recorded, and for which run. */
export interface DecisionTracing {
  /**
   * Undefined switches the recording off while the rest of the tracing data may still be passed.
   */
  trace: Pick<LlmTraceRecorder, 'record'> | undefined;
  sessionId: string;
  runId?: string;
}

/**
 * The prefix takes 9 of these characters, which leaves 51 for the decision's name.
 */
const MAX_TOOL_NAME_LENGTH = 60;
const MAX_LOGGED_ANSWER_LENGTH = 2000;

// Side models answer small questions about a run with an object of a schema. A decision without a valid answer
// fails, and its caller knows what to assume then. The messages are sent as they are given: the caller has reduced
// them to what the model may see.

export function getActionModelPolicyDecision<T>(
  models: DecisionModels,
  messages: readonly ChatMessage[],
  schema: z.ZodType<T>,
  signal: AbortSignal | undefined,
  decisionName: string,
): Promise<T> {
  return decide(models, 'action', chooseWay(models, 'action'), { messages, schema, decisionName }, signal);
}

/**
 * Asks the action model through a forced function call, whatever it is known to support.
 * @public
 */
export function invokeActionModelPolicyDecisionWithoutSchema<T>(
  models: DecisionModels,
  messages: readonly ChatMessage[],
  schema: z.ZodType<T>,
  signal: AbortSignal | undefined,
  decisionName: string,
): Promise<T> {
  return decide(models, 'action', 'function_calling', { messages, schema, decisionName }, signal);
}

export async function getThinkingModelDecision<T>(
  models: DecisionModels,
  messages: readonly ChatMessage[],
  schema: z.ZodType<T>,
  signal: AbortSignal | undefined,
  decisionName: string,
  tracing?: DecisionTracing,
): Promise<T> {
  const startedAt = performance.now();
  // Called with no argument for a success and with the thrown value for a failure.
  const record = (error?: unknown) =>
    recordDecision(tracing, chooseModel(models, 'thinking').model, decisionName, startedAt, error);
  try {
    const way = chooseWay(models, 'thinking');
    // The await is needed here: without it a rejection would pass the catch block by, and a
    // success would be recorded before the answer exists.
    const answer = await decide(models, 'thinking', way, { messages, schema, decisionName }, signal);
    record();
    return answer;
  } catch (error) {
    record(error);
    // Tracing only observes, so the caller gets the same error as without it.
    throw error;
  }
}

export function getCompactionModelDecision<T>(
  models: DecisionModels,
  messages: readonly ChatMessage[],
  schema: z.ZodType<T>,
  signal: AbortSignal | undefined,
  decisionName: string,
): Promise<T> {
  const way = chooseWay(models, 'compaction');
  return decide(models, 'compaction', way, { messages, schema, decisionName }, signal);
}

/**
 * Asks through a tool that the prompt insists on, for models that are not known to support anything better.
 * @public
 */
export function invokeModelDecisionByPlainToolCall<T>(
  models: DecisionModels,
  messages: readonly ChatMessage[],
  schema: z.ZodType<T>,
  signal: AbortSignal | undefined,
  decisionName: string,
  kind: DecisionKind,
): Promise<T> {
  return decide(models, kind, 'plain_tool_call', { messages, schema, decisionName }, signal);
}

interface Decision<T> {
  messages: readonly ChatMessage[];
  schema: z.ZodType<T>;
  decisionName: string;
}

/**
 * The way is settled before the first attempt and stays the same for every retry.
 */
function decide<T>(
  models: DecisionModels,
  kind: DecisionKind,
  way: AskingWay,
  { messages, schema, decisionName }: Decision<T>,
  signal: AbortSignal | undefined,
): Promise<T> {
  // Characters other than letters, digits and underscores become underscores, so "write-stdin v2"
  // gives "decision_write_stdin_v2". The cut comes last and so covers the prefix too.
  const toolName = `decision_${decisionName.replaceAll(/\W/g, '_')}`.slice(0, MAX_TOOL_NAME_LENGTH);
  const question = {
    name: decisionName,
    messages,
    schema,
    tool: { name: toolName, description: `Return the structured decision payload for ${decisionName}.` },
    toolInstruction: [
      `You must return the decision by calling tool "${toolName}".`,
      'Do not return plain text. Return only one tool call.',
    ].join('\n'),
    // Only logs what the model wrote instead of a call. The text is redacted before it is cut,
    // because a cut secret might no longer be recognised.
    onMissingToolCall: (text: string) => {
      log.warn('No tool call returned for schema decision.', {
        decisionName,
        kind,
        modelToolName: toolName,
        strategy: 'plain_tool_call_without_tool_choice_stream',
        text: redactText(text).slice(0, MAX_LOGGED_ANSWER_LENGTH),
      });
    },
  };
  const attempt = (index: number) => {
    // The index starts at 0, so the first retry has index 1 and is logged as attempt 2.
    if (index > 0) {
      const subject = `${describeDecision(kind, way)} decision for ${decisionName}`;
      log.info(`Retrying ${subject} (attempt ${index + 1})...`);
    }
    return askModel(chooseModel(models, kind), way, question, signal);
  };
  // The signal goes to the retry loop as well as to each call, so an abort can reach both the
  // waiting and the request.
  return invokeWithRetry(attempt, MODEL_RETRY_MAX, MODEL_RETRY_DELAYS_MS, signal);
}

/**
 * Wording for the retry log only; nothing is decided by it.
 */
function describeDecision(kind: DecisionKind, way: AskingWay): string {
  if (way === 'plain_tool_call') return `plain-tool-stream ${kind}`;
  if (way === 'json_schema') return `${kind} model`;
  return kind === 'action' ? 'tool-call action model' : `tool-call ${kind}`;
}

function chooseModel(models: DecisionModels, kind: DecisionKind): ChatModel {
  // For the kind "action" this reads actionModel, and the general model when that is not set.
  return models[`${kind}Model`] ?? models.model;
}

/**
 * Reads the flags of the kind even when the general model stands in for it, so in that case they
 * have to describe the general model.
 */
function chooseWay(models: DecisionModels, kind: DecisionKind): AskingWay {
  return chooseAskingWay({
    structuredOutput: models[`${kind}ModelSupportsStructuredOutput`],
    objectToolChoice: models[`${kind}ModelSupportsObjectToolChoice`],
  });
}

function recordDecision(
  tracing: DecisionTracing | undefined,
  model: string,
  decisionName: string,
  startedAt: number,
  error: unknown,
): void {
  // Decisions without tracing end here.
  if (!tracing?.trace) return;
  const { trace, sessionId, runId } = tracing;
  try {
    // A missing or empty runId leaves the key out altogether, as does the error of a success, so a
    // recorder can tell the outcome by whether the key is there. The duration spans all attempts
    // and the waits between them.
    trace.record(
      { sessionId, operation: `audit.${decisionName}`, model, ...(runId && { runId }) },
      {
        durationMs: Math.round(performance.now() - startedAt),
        ...(error !== undefined && { error: messageOf(error) }),
      },
    );
  } catch {
    // A decision is worth more than its trace.
  }
}
