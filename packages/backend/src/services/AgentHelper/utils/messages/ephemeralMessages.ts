import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';

const EPHEMERAL_KEY = '_korvashEphemeral';

/** Marks a message that its caller has just made: it serves the run and is never stored. */
export function markEphemeral<M extends ChatMessage>(message: M): M {
  message.data.additional_kwargs = { ...message.data.additional_kwargs, [EPHEMERAL_KEY]: true };
  return message;
}

export function isEphemeral(message: ChatMessage): boolean {
  return message.data.additional_kwargs?.[EPHEMERAL_KEY] === true;
}
