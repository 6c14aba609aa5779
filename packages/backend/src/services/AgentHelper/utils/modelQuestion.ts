import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { z } from 'zod';
import type { ChatModel } from './client/chatModel.ts';
import { createFunctionTool } from './functionTool.ts';
import { extractText, parseStrictJsonObject } from './messages/messageText.ts';
import type { ChatMessageChunk } from './streaming/ChatMessageChunk.ts';
import { appendStreamedModelResponseChunk } from './streaming/streamedResponse.ts';

/** How a model is asked for an object: by what it is known to support, the surest way first. */
export type AskingWay = 'json_schema' | 'function_calling' | 'plain_tool_call';

export interface ModelQuestion<T> {
  /** Names the question in failures and logs. */
  name: string;
  /** The conversation, ending with the question itself. */
  messages: readonly ChatMessage[];
  schema: z.ZodType<T>;
  /** The tool through which a model without structured output answers. */
  tool: { name: string; description: string };
  /** What insists on that tool, since nothing forces the model to call it. */
  toolInstruction: string;
  /** Called with the text of an answer that called no tool. */
  onMissingToolCall?: (text: string) => void;
}

export function chooseAskingWay(supports: {
  structuredOutput: boolean;
  objectToolChoice: boolean;
}): AskingWay {
  if (supports.structuredOutput) return 'json_schema';
  return supports.objectToolChoice ? 'function_calling' : 'plain_tool_call';
}

/** Asks once. No other way is tried when the chosen one fails. */
export function askModel<T>(
  model: ChatModel,
  way: AskingWay,
  question: ModelQuestion<T>,
  signal?: AbortSignal,
): Promise<T> {
  if (way === 'plain_tool_call') return askByPlainToolCall(model, question, signal);
  const { messages, schema, tool } = question;
  return model.invokeStructured(messages, { schema, name: tool.name, method: way }, signal);
}

async function askByPlainToolCall<T>(
  model: ChatModel,
  question: ModelQuestion<T>,
  signal?: AbortSignal,
): Promise<T> {
  const { name, messages, schema, tool, toolInstruction, onMissingToolCall } = question;
  const instruction: ChatMessage = { type: 'human', data: { content: toolInstruction } };
  const askedModel = model.bindTools([createFunctionTool(tool.name, tool.description, schema)]);
  let answer: ChatMessageChunk | undefined;
  for await (const chunk of askedModel.stream([...messages, instruction], signal)) {
    answer = appendStreamedModelResponseChunk(answer, chunk).response;
  }
  if (!answer) throw new Error(`No response was returned for ${name}`);
  if (askedModel.findsMoreRoom(answer)) return askByPlainToolCall(model, question, signal);

  // A call whose arguments carry prose around the object counts as invalid until they are read here.
  const calls = [...(answer.data.tool_calls ?? []), ...(answer.data.invalid_tool_calls ?? [])];
  const call = calls.find((candidate) => candidate.name === tool.name) ?? calls[0];
  if (!call) {
    onMissingToolCall?.(extractText(answer.data.content));
    throw new Error(`No tool call was returned for ${name}`);
  }
  return schema.parse(typeof call.args === 'object' ? call.args : parseStrictJsonObject(call.args));
}
