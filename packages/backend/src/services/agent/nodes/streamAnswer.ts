import { randomUUID } from 'node:crypto';
import { type ChatMessage, MESSAGE_ID_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import type { ChatModel } from '../../AgentHelper/utils/client/chatModel.ts';
import { ModelRequestError } from '../../AgentHelper/utils/client/ModelRequestError.ts';
import { extractText } from '../../AgentHelper/utils/messages/messageText.ts';
import type { RawChunk } from '../../AgentHelper/utils/messages/rawResponse.ts';
import type { ChatMessageChunk } from '../../AgentHelper/utils/streaming/ChatMessageChunk.ts';
import {
  describeBreakOff,
  describeStreamedResponseFinish,
  getFinishReasons,
} from '../../AgentHelper/utils/streaming/finishReasons.ts';
import { extractStreamedResponseUsage } from '../../AgentHelper/utils/streaming/responseUsage.ts';
import { createStreamReasoningExtractor } from '../../AgentHelper/utils/streaming/StreamReasoningExtractor.ts';
import {
  appendStreamedModelResponseChunk,
  captureRawResponseChunk,
  isEmptyMalformedToolCallFinish,
  isEmptyUnusableModelResponse,
  SKIPPED_EMPTY_GENERIC_CHUNKS_KEY,
} from '../../AgentHelper/utils/streaming/streamedResponse.ts';
import { extractUsageTokenBreakdown } from '../../history/agentRunLedger.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { getEffectiveMaxTokensFromBinding } from '../sessions/SessionModelBindings.ts';

const log = logger('AgentService_v2');

export interface ModelAnswer {
  response: ChatMessage;
  /** What the provider sent, frame by frame. */
  rawChunks: RawChunk[];
  reasoning: string;
}

/**
 * Streams one answer into the chat view. What a broken or stopped stream has brought is kept with the run. An answer in
 * which nothing has come whole is asked for once more where that may help.
 */
export async function streamAnswer(
  run: AgentRun,
  model: ChatModel,
  messages: readonly ChatMessage[],
  turnId: string,
  isRepeated = false,
): Promise<ModelAnswer> {
  const { signal, publish } = run;
  const extractor = createStreamReasoningExtractor();
  const reasoningBlock = new ReasoningBlock(run);
  /** What the users see of the answer: without its thinking sections. */
  let said = '';
  const say = (content: string) => {
    if (!content) return;
    // What an earlier attempt has said of the same answer.
    if (!said && run.pendingAnswer?.data.additional_kwargs?.[MESSAGE_ID_KEY] === turnId)
      publish({ type: 'remove_message', messageId: turnId });
    said += content;
    publish({ type: 'say', messageId: turnId, content });
  };
  const rawChunks: RawChunk[] = [];
  let response: ChatMessageChunk | undefined;
  let skippedChunks = 0;
  let text = '';
  try {
    for await (const chunk of model.stream(messages, signal)) {
      const rawChunk = captureRawResponseChunk(chunk, rawChunks);
      const piece = extractor.processChunk(chunk, rawChunk);
      const merged = appendStreamedModelResponseChunk(response, chunk, rawChunk);
      response = merged.response;
      if (merged.skippedEmptyGenericChunk) skippedChunks++;
      text += extractText(chunk.data.content);
      if (piece.reasoning) reasoningBlock.append(piece.reasoning);
      else reasoningBlock.close();
      say(piece.content);
    }
    say(extractor.flushPendingContent());
  } catch (error) {
    keepFragment(run, text, turnId);
    throw error;
  } finally {
    reasoningBlock.close();
  }
  if (!response) throw new Error('Model stream ended without a usable response.');
  if (skippedChunks > 0) mark(response, SKIPPED_EMPTY_GENERIC_CHUNKS_KEY, skippedChunks);

  let answer: ChatMessage = response;
  if (isEmptyMalformedToolCallFinish(response, rawChunks)) {
    log.warn(
      `Stream ended with malformed empty tool-call finish; retrying same request with non-stream invoke (sessionId=${run.sessionId}).`,
    );
    const repeated = await model.invoke(messages, signal);
    captureRawResponseChunk(repeated, rawChunks);
    if (!isEmptyMalformedToolCallFinish(repeated, rawChunks)) {
      answer = repeated;
      say(extractText(repeated.data.content));
    }
  }
  const isWindowFull = lackedRoom(run, { response: answer, rawChunks });
  if (!isWindowFull && model.findsMoreRoom(answer, said)) {
    keepFragment(run, text, turnId);
    return streamAnswer(run, model, messages, turnId, isRepeated);
  }
  if (isEmptyUnusableModelResponse({ ...answer, data: { ...answer.data, content: said } }, rawChunks)) {
    if (isWindowFull) {
      throw new ModelRequestError(
        'The conversation fills the context window and leaves no room for an answer.',
      );
    }
    const reasons = describeStreamedResponseFinish(answer, rawChunks);
    // Some models fall silent over a result now and then.
    if (['stop', 'unknown'].includes(reasons) && messages.at(-1)?.type === 'tool' && !isRepeated) {
      return streamAnswer(run, model, messages, turnId, true);
    }
    throw new Error(`Model stream ended with an empty unusable response (finish_reason=${reasons}).`);
  }
  const breakOff = describeBreakOff(answer, rawChunks);
  if (breakOff) {
    keepFragment(run, text, turnId);
    throw new ModelRequestError(`The provider broke the model's answer off: ${breakOff}`, { brokeOff: true });
  }
  return { response: answer, rawChunks, reasoning: extractor.getReasoningContent() };
}

/**
 * Whether the history has left so little of the window that the answer was cut off at its end. Some providers do that in
 * place of a refusal.
 */
export function lackedRoom(
  { binding }: AgentRun,
  { response, rawChunks }: Pick<ModelAnswer, 'response' | 'rawChunks'>,
): boolean {
  const found = extractStreamedResponseUsage(response, rawChunks);
  if (!found || !getFinishReasons(response, rawChunks).includes('length')) return false;
  const maxTokens = getEffectiveMaxTokensFromBinding(binding);
  const { promptTokens } = extractUsageTokenBreakdown(found.usage);
  return (
    TokenManager.isOverflow(promptTokens, maxTokens) && TokenManager.isFull(found.totalTokens, maxTokens)
  );
}

function keepFragment(run: AgentRun, content: string, turnId: string): void {
  if (content.trim() === '') return;
  run.pendingAnswer = {
    type: 'ai',
    data: { content, additional_kwargs: { [MESSAGE_ID_KEY]: turnId, _korvashAborted: true } },
  };
  log.info('Captured partial message from error/abort in instance variable.');
}

function mark({ data }: ChatMessage, key: string, value: unknown): void {
  data.additional_kwargs = { ...data.additional_kwargs, [key]: value };
}

/** Shows the model's reasoning as long as nothing else comes from it. */
class ReasoningBlock {
  readonly #run: AgentRun;
  #messageId: string | undefined;

  constructor(run: AgentRun) {
    this.#run = run;
  }

  append(outputDelta: string): void {
    if (!this.#messageId) {
      this.#messageId = randomUUID();
      const title = 'Reasoning...';
      this.#run.publish({ type: 'sub_tool_started', messageId: this.#messageId, title, hint: '' });
    }
    this.#run.publish({ type: 'sub_tool_delta', messageId: this.#messageId, outputDelta });
  }

  close(): void {
    if (!this.#messageId) return;
    this.#run.publish({ type: 'sub_tool_finished', messageId: this.#messageId });
    this.#messageId = undefined;
  }
}
