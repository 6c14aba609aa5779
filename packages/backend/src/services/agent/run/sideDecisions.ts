import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { z } from 'zod';
import { buildActionModelHistory } from '../../AgentHelper/utils/messages/actionModelHistory.ts';
import {
  buildDynamicRequestHistory,
  sanitizeModelInputMessages,
} from '../../AgentHelper/utils/messages/requestHistory.ts';
import {
  getActionModelPolicyDecision,
  getThinkingModelDecision,
} from '../../AgentHelper/utils/modelDecisions.ts';
import type { AgentRun } from './AgentRun.ts';

/** Asks about a call that is about to run; the question names the call, which has no answer in the history yet. */
export function askActionModel<T>(
  { binding }: AgentRun,
  history: readonly ChatMessage[],
  question: ChatMessage,
  schema: z.ZodType<T>,
  name: string,
  signal: AbortSignal,
): Promise<T> {
  const messages = sanitizeModelInputMessages([...buildActionModelHistory(history), question], {
    modelSupportsImage: binding.readFileSupport.image,
  });
  return getActionModelPolicyDecision(binding, messages, schema, signal, name);
}

/** Asks about the whole run, as far as a model sees it. */
export function askThinkingModel<T>(
  { binding, runtime, sessionId, runId }: AgentRun,
  messages: readonly ChatMessage[],
  schema: z.ZodType<T>,
  name: string,
  signal: AbortSignal,
): Promise<T> {
  const view = buildDynamicRequestHistory(messages, { modelSupportsImage: binding.readFileSupport.image });
  const trace = runtime.collaborators.observability?.llmTrace;
  return getThinkingModelDecision(binding, view, schema, signal, name, { trace, sessionId, runId });
}
