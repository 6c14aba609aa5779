import { randomUUID } from 'node:crypto';
import { type ChatMessage, MESSAGE_ID_KEY, RAW_RESPONSE_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { MAX_OFFERED_TOOLS } from '@tovrel/shared/tools/toolLimit.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { SELF_CORRECTION_INPUT_TAG } from '../../AgentHelper/messageTags.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import { buildSkillToolDescription } from '../../AgentHelper/tools/skillTools.ts';
import { dedupeToolsByName, getEnabledBuiltInTools } from '../../AgentHelper/utils/boundTools.ts';
import type { ChatModel } from '../../AgentHelper/utils/client/chatModel.ts';
import { isTooLong, readTokenLimit } from '../../AgentHelper/utils/client/lengthRefusals.ts';
import { ModelRequestError } from '../../AgentHelper/utils/client/ModelRequestError.ts';
import {
  buildFailoverChain,
  type FailoverAttempt,
  type FailoverCandidate,
  withModelFailover,
} from '../../AgentHelper/utils/client/modelFailover.ts';
import {
  MODEL_RETRY_DELAYS_MS,
  MODEL_RETRY_MAX,
  type PauseAnnouncer,
} from '../../AgentHelper/utils/client/modelRetry.ts';
import { invokeWithRetryAndSanitizedInput } from '../../AgentHelper/utils/client/sanitizedModelCall.ts';
import { markEphemeral } from '../../AgentHelper/utils/messages/ephemeralMessages.ts';
import {
  buildDynamicRequestHistory,
  sanitizeModelInputMessages,
} from '../../AgentHelper/utils/messages/requestHistory.ts';
import { describeStreamedResponseFinish } from '../../AgentHelper/utils/streaming/finishReasons.ts';
import {
  extractStreamedResponseUsage,
  getStreamedResponseModelName,
} from '../../AgentHelper/utils/streaming/responseUsage.ts';
import {
  buildDebugRawResponse,
  EMPTY_MALFORMED_TOOL_CALL_FINISH_KEY,
  isEmptyMalformedToolCallFinish,
} from '../../AgentHelper/utils/streaming/streamedResponse.ts';
import { extractUsageTokenBreakdown } from '../../history/agentRunLedger.ts';
import { shortenHistory } from '../compaction/shortenHistory.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import {
  ackQueuedInsertionMessagesInState,
  consumeQueuedInsertionMessages,
} from '../run/queuedInsertions.ts';
import { spawnSelfCorrectionAudit } from '../run/selfCorrectionAudit.ts';
import type { ModelAdvice } from '../sessions/ModelAdvice.ts';
import {
  GLOBAL_MODEL_TEMPERATURE,
  getEffectiveMaxTokensFromBinding,
  resolveFallbackModelItem,
  THINKING_MODEL_TEMPERATURE,
} from '../sessions/SessionModelBindings.ts';
import { createHumanMessage } from '../toolCalls/toolMessages.ts';
import { checkReadTokens, describeLackOfRoom, fitTools } from './smallWindows.ts';
import { lackedRoom, type ModelAnswer, streamAnswer } from './streamAnswer.ts';

const log = logger('AgentService_v2');

/** Model passes between two audits of the run's direction. */
const SELF_CORRECTION_INTERVAL = 8;

/** With which providers refuse a request for what is in it; 404 when none of a model's hosts takes pictures. */
const REFUSED_CONTENT_STATUSES = [400, 404, 413, 415, 422];

/** Without it the model would describe what it has not seen. */
const IMAGES_REFUSED = 'You cannot see the images of this chat: your provider has refused them.';

/** One turn of the model. */
interface ModelTurn {
  /** The id of the answer, through all attempts to get it. */
  id: string;
  run: AgentRun;
  tools: FunctionTool[];
  /** The first turn of a run may be the thinking model's. */
  isThinking: boolean;
}

/** Asks the model for its next answer and adds it to the history. */
export async function requestModel(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const { binding, flags } = run;
  ackQueuedInsertionMessagesInState(run, state.messages);
  const history = [...state.messages, ...takeCorrection(run), ...consumeQueuedInsertionMessages(run)];
  const passCount = state.modelRequestPassCount + 1;
  if (flags.runtimeThinkingCorrectionEnabled && passCount % SELF_CORRECTION_INTERVAL === 0) {
    spawnSelfCorrectionAudit(run, history, passCount);
  }
  const turn: ModelTurn = {
    id: randomUUID(),
    run,
    tools: fitTools(run, history, await listTools(run)),
    isThinking: passCount === 1 && flags.firstTurnThinkingModelEnabled,
  };
  if (passCount === 1) warnOfSurplus(turn);
  const startedAt = performance.now();
  const model = turn.isThinking ? binding.thinkingModel : binding.model;
  const { answer, messages } = await askUntilAccepted(turn, model, history);
  const message = finishAnswer(turn, answer);
  run.pendingAnswer = message;
  const modelName = getStreamedResponseModelName(answer.response, answer.rawChunks) ?? model.model;
  const { totalTokens, promptTokens = 0 } = recordModelCall(
    turn,
    answer,
    modelName,
    performance.now() - startedAt,
  );
  if (passCount === 1) checkReadTokens(run, buildDynamicRequestHistory(messages), turn.tools, promptTokens);
  // A refusal may have told a smaller one than the settings.
  const maxTokens = getEffectiveMaxTokensFromBinding(binding);
  if (totalTokens !== undefined) run.publish({ type: 'tokens_count', modelName, totalTokens, maxTokens });
  return {
    messages: [...messages, message],
    token_state: { max_tokens: maxTokens, ...(totalTokens !== undefined && { current_tokens: totalTokens }) },
    pendingToolCalls: [],
    modelRequestPassCount: passCount,
  };
}

/** The instruction of a finished audit; it is gone afterwards, also when the run does not want it. */
function takeCorrection({ runtime, sessionId, flags }: AgentRun): ChatMessage[] {
  const pending = runtime.selfCorrection.consumePendingInstruction(sessionId);
  if (!pending || !flags.runtimeThinkingCorrectionEnabled) return [];
  const text = SELF_CORRECTION_INPUT_TAG + pending.instruction;
  return [createHumanMessage(text, { input_kind: 'self_correction' })];
}

async function listTools({ runtime, binding }: AgentRun): Promise<FunctionTool[]> {
  const { services, pluginTools, enabledSkills, settings } = runtime;
  const builtIn = getEnabledBuiltInTools(binding.toolsForModel, settings?.tools?.builtIn);
  const skillTool = builtIn.find((tool) => tool.function.name === 'skill');
  if (skillTool) {
    const description = buildSkillToolDescription(await enabledSkills.list());
    builtIn[builtIn.indexOf(skillTool)] = {
      ...skillTool,
      function: { ...skillTool.function, description },
    };
  }
  return dedupeToolsByName([
    ...builtIn,
    ...services.mcpToolService.getActiveTools(),
    ...pluginTools.getSchemas(),
  ]);
}

/** A provider that refuses so many tools says neither where they come from nor how to have fewer. */
function warnOfSurplus({ id, run, tools }: ModelTurn): void {
  if (tools.length <= MAX_OFFERED_TOOLS) return;
  const { services, modelAdvice } = run.runtime;
  const servers = services.mcpToolService.getSummaries().filter(({ toolCount }) => toolCount);
  const sources = servers.map(({ name, toolCount }) => `${name} brings ${toolCount}`).join(', ');
  run.publish({
    type: 'alert',
    messageId: `many-tools-${id}`,
    message: `The model is offered ${tools.length} tools, and many providers refuse more than ${MAX_OFFERED_TOOLS}. ${sources && `${sources}. `}${modelAdvice.offerFewerTools}`,
    level: 'warning',
  });
}

/**
 * Asks anew without what the provider may have refused, since it would refuse every later request of the chat for it:
 * pictures, or older messages when the history is too long. That can be before anything counts as old, as with a few long
 * tool results, and before the limit in the settings is reached. An answer that found too little room is asked for anew as
 * well. Also answers the history as it was accepted.
 */
async function askUntilAccepted(
  turn: ModelTurn,
  model: ChatModel,
  messages: readonly ChatMessage[],
): Promise<{ answer: ModelAnswer; messages: readonly ChatMessage[] }> {
  const { id, run } = turn;
  const { binding, sessionId } = run;
  const view = buildDynamicRequestHistory(messages, { modelSupportsImage: binding.readFileSupport.image });
  let answer: ModelAnswer;
  try {
    answer = await askWithFailover(turn, model, view);
  } catch (error) {
    if (isTooLong(error)) {
      binding.globalMaxTokens = Math.min(binding.globalMaxTokens, readTokenLimit(error) ?? Infinity);
      const tools = fitTools(run, messages, turn.tools);
      if (tools.length < turn.tools.length) return askUntilAccepted({ ...turn, tools }, model, messages);
      log.info(`The history is too long for the model; shortening what it sees (sessionId=${sessionId}).`);
      const shorter = await shortenHistory(run, messages);
      if (shorter === messages) throw error;
      return askUntilAccepted(turn, model, shorter);
    }
    const hasImages = sanitizeModelInputMessages(view, { modelSupportsImage: false }) !== view;
    if (!hasImages || !isRefusedContent(error)) throw error;
    run.publish({
      type: 'alert',
      messageId: `images-refused-${id}`,
      message: `The model may not take the images of this chat, so it is asked without them: ${messageOf(error)}`,
      level: 'warning',
    });
    binding.readFileSupport = { image: false };
    const notice = createHumanMessage(IMAGES_REFUSED, { input_kind: 'images_refused' });
    return askUntilAccepted(turn, model, [...messages, notice]);
  }
  // Calls that came whole before the end are worth more than another answer.
  const isCutShort = !answer.response.data.tool_calls?.length && lackedRoom(run, answer);
  const shorter = isCutShort && TokenManager.labelOlderHalf(messages, 1);
  if (!shorter) return { answer, messages };
  run.publish({ type: 'remove_message', messageId: id });
  return askUntilAccepted(turn, model, shorter);
}

function isRefusedContent(error: unknown): boolean {
  return error instanceof ModelRequestError && REFUSED_CONTENT_STATUSES.includes(error.status ?? 0);
}

async function askWithFailover(
  turn: ModelTurn,
  primary: ChatModel,
  view: readonly ChatMessage[],
): Promise<ModelAnswer> {
  const { binding, runtime } = turn.run;
  const label = turn.isThinking ? binding.thinkingModelName : binding.modelName;
  const chain = buildFailoverChain({ model: primary.model, label }, binding.fallbackModels);
  const askCandidate = (candidate: FailoverCandidate) => {
    const model = candidate.model === primary.model ? primary : switchToFallback(turn, candidate);
    return ask(turn, model.bindTools(turn.tools), view, candidate === chain.at(-1));
  };
  const onAttempt = (attempt: FailoverAttempt) => {
    // The failure of the only candidate is the run's, which is told as such.
    if (chain.length > 1 && !turn.run.signal.aborted) logFailover(attempt, primary.model);
  };
  const result = await withModelFailover(chain, askCandidate, { onAttempt });
  if (result.usedModel !== undefined) return result.value;
  const refusing = chain[result.attempts.length - 1]!;
  const lackOfRoom = describeLackOfRoom(turn.run, view, turn.tools);
  throw explainRefusal(result.error, refusing.label || refusing.model, runtime.modelAdvice, lackOfRoom);
}

/** A provider says that a key is wrong or a conversation too long, but not where the user can change that. */
function explainRefusal(
  error: unknown,
  modelName: string,
  advice: ModelAdvice,
  lackOfRoom: string | undefined,
): unknown {
  if (!(error instanceof ModelRequestError)) return error;
  const advise = (text: string) => new ModelRequestError(`${error.message} (${text})`, error);
  if (error.status === 401) return advise(advice.correctKey(modelName));
  return isTooLong(error) ? advise(lackOfRoom ?? advice.correctWindow(modelName)) : error;
}

/** Only the entry's own parameters go with it: those of the profile were chosen for its own models. */
function switchToFallback(
  { id, run, isThinking }: ModelTurn,
  { model, label, itemId = model }: FailoverCandidate,
): ChatModel {
  const { settings, helpers } = run.runtime;
  const item = resolveFallbackModelItem(itemId, settings);
  if (!item?.apiKey) throw new Error(`fallback model "${model}" is not configured or has no API key`);
  run.publish({
    type: 'alert',
    messageId: `failover-${id}-${model}`,
    message: `Primary model failed — failing over to ${label || model}`,
    level: 'warning',
  });
  return helpers.createChatModel(
    item,
    isThinking ? THINKING_MODEL_TEMPERATURE : GLOBAL_MODEL_TEMPERATURE,
    null,
  );
}

/** Another model answers sooner than one that asks for a long pause: only the last one gets it. */
function ask(
  { id, run }: ModelTurn,
  model: ChatModel,
  view: readonly ChatMessage[],
  isLast: boolean,
): Promise<ModelAnswer> {
  const announce = (messageId: string, message: string) =>
    run.publish({ type: 'alert', messageId, message, level: 'info' });
  const announcer: PauseAnnouncer = {
    longPause: (attempt, delayMs) =>
      announce(
        `pause-${id}-${attempt}`,
        `The model's provider asks for a pause. Retrying (${attempt}/${MODEL_RETRY_MAX}) in ${Math.ceil(delayMs / 1000)} seconds...`,
      ),
    loading: () =>
      announce(
        `loading-${id}`,
        'The server still loads the model. The chat waits for it until you press Stop.',
      ),
  };
  return invokeWithRetryAndSanitizedInput({
    helpers: run.runtime.helpers,
    messages: view,
    modelSupportsImage: run.binding.readFileSupport.image,
    signal: run.signal,
    maxRetries: MODEL_RETRY_MAX,
    delaysMs: MODEL_RETRY_DELAYS_MS,
    onRetry: (attempt) => announce(`retry-${id}-${attempt}`, `Retrying (${attempt}/${MODEL_RETRY_MAX})...`),
    ...(isLast && { announcer }),
    operation: (messages) => streamAnswer(run, model, messages, id),
  });
}

function logFailover({ model, ok, reason, durationMs }: FailoverAttempt, primary: string): void {
  if (!ok) {
    log.warn(`model failover: ${model} failed (${reason}) after ${durationMs}ms`);
  } else if (model !== primary) {
    log.warn(`model failover: succeeded on ${model} after ${durationMs}ms`);
  }
}

/** The answer as the history keeps it. */
function finishAnswer({ id, run }: ModelTurn, { response, rawChunks, reasoning }: ModelAnswer): ChatMessage {
  const { [RAW_RESPONSE_KEY]: _, ...marks } = response.data.additional_kwargs ?? {};
  const isMalformed = isEmptyMalformedToolCallFinish(response, rawChunks);
  const rawResponse = run.runtime.settings?.debugMode === true && buildDebugRawResponse(rawChunks);
  const message: ChatMessage = {
    type: 'ai',
    data: {
      ...response.data,
      additional_kwargs: {
        ...marks,
        [MESSAGE_ID_KEY]: id,
        ...(reasoning && { reasoning_content: reasoning }),
        ...(isMalformed && { [EMPTY_MALFORMED_TOOL_CALL_FINISH_KEY]: true }),
        ...(rawResponse && { [RAW_RESPONSE_KEY]: rawResponse }),
      },
    },
  };
  return isMalformed ? markEphemeral(message) : message;
}

/** Books what the turn has cost; answers what the provider has counted. */
function recordModelCall(
  { run, isThinking }: ModelTurn,
  { response, rawChunks }: ModelAnswer,
  model: string,
  durationMs: number,
): { totalTokens?: number; promptTokens?: number } {
  const { sessionId, runId, ledgerRunId, runtime } = run;
  const { observability, agentRunLedger } = runtime.collaborators;
  const found = extractStreamedResponseUsage(response, rawChunks);
  const tokens = found && extractUsageTokenBreakdown(found.usage);
  const totalTokens = found?.totalTokens;
  try {
    observability?.llmTrace.record(
      { sessionId, operation: isThinking ? 'thinking' : 'chat', model, ...(runId && { runId }) },
      {
        durationMs: Math.round(durationMs),
        ...(tokens && {
          inputTokens: tokens.promptTokens,
          outputTokens: tokens.completionTokens,
          totalTokens,
        }),
        finishReason: describeStreamedResponseFinish(response, rawChunks),
      },
    );
  } catch {
    // An answer is worth more than its trace.
  }
  if (tokens) agentRunLedger?.recordUsage(ledgerRunId, { model, ...tokens, totalTokens });
  return { totalTokens, promptTokens: tokens?.promptTokens };
}
