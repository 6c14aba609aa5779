import type { ChatMessage, ChatMessageData } from '@tovrel/shared/chat/chatMessages.ts';
import type { ToolCallFragment } from './toolCallAssembler.ts';

export interface TokenUsage {
  input_tokens?: number;
  output_tokens?: number;
  total_tokens?: number;
}

/**
 * A piece of a streamed answer. Its type is "ai", or "generic" when it holds neither a role nor anything to say.
 * The last piece of an answer brings its tool calls, complete; the pieces before only show their fragments.
 */
export interface ChatMessageChunk extends ChatMessage {
  type: 'ai' | 'generic';
  data: ChatMessageData & { usage_metadata?: TokenUsage; tool_call_chunks?: ToolCallFragment[] };
}
