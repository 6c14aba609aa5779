/** One part of a message's content, in the providers' own form. */
export type ChatContentPart =
  | { type: 'text'; text: string; [key: string]: unknown }
  | { type: 'image_url'; image_url: { url: string; detail?: string }; [key: string]: unknown };

export type ChatContent = string | ChatContentPart[];

export interface ChatToolCall {
  id?: string;
  name: string;
  args: Record<string, unknown>;
  type?: 'tool_call';
  /** Why the model's arguments could not be read; `args` is empty then. */
  error?: string;
}

/** A call whose arguments did not parse as JSON. */
export interface InvalidChatToolCall {
  id?: string;
  name?: string;
  args?: string;
  error?: string;
}

export interface ChatMessageData {
  content: ChatContent;
  /** The runtime's own marks (`_korvashMessageId` and others) and what the provider added. */
  additional_kwargs?: Record<string, unknown>;
  response_metadata?: Record<string, unknown>;
  id?: string;
  name?: string;
  tool_calls?: ChatToolCall[];
  invalid_tool_calls?: InvalidChatToolCall[];
  tool_call_id?: string;
  /** Fields that this version does not know survive a load and a save. */
  [key: string]: unknown;
}

/**
 * A conversation message: the same plain record in the running state, in the history database and in tests.
 * Messages are values: whoever wants another content makes a copy.
 */
export interface ChatMessage {
  type: 'human' | 'ai' | 'system' | 'tool' | (string & {});
  data: ChatMessageData;
}

/** The key in `additional_kwargs` that ties a stored message, its events and its chat-view message together. */
export const MESSAGE_ID_KEY = '_korvashMessageId';

/** The backend id of a message, when it carries one. */
export function getMessageId(message: ChatMessage): string | undefined {
  const id = message.data.additional_kwargs?.[MESSAGE_ID_KEY];
  return typeof id === 'string' && id !== '' ? id : undefined;
}

/** The key in `additional_kwargs` under which an answer, or a piece of one, carries what the provider sent. */
export const RAW_RESPONSE_KEY = '__raw_response';
