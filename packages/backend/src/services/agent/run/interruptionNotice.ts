import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { RunMarker } from '../../history/ChatHistoryService.ts';
import { withMessageId } from '../toolCalls/toolMessages.ts';

/** Tells the users of a chat that the process ended during its run, whose last words would look like an end. */
export function createInterruptionAlert(runId: string): AgentEvent {
  return {
    type: 'alert',
    messageId: `interrupted-${runId}`,
    message:
      'The program ended while the agent was at work here, so that work is not complete. Send a message to go on.',
    level: 'warning',
  };
}

/** Tells the model that the last answer in the history may be torn off, because the process ended during its run. */
export function createInterruptionNotice({ startedAt = 0, inputPreview }: RunMarker): ChatMessage {
  const minutes = Math.max(0, Math.round((Date.now() - startedAt) / 60_000));
  const content = [
    '[INTERRUPTION NOTICE] The previous task on this session was interrupted ',
    minutes > 0 ? `${minutes} minutes ` : '',
    'ago (the application stopped before the response completed — likely a force quit or crash). The last assistant response above may be PARTIAL: it can end mid-sentence, mid-tool-call, or before the task was actually finished. ',
    inputPreview ? `The interrupted task began with: "${inputPreview}"\n` : '',
    "Do not assume the prior task completed. If the user's next message relates to it, offer to continue or finish the interrupted work rather than starting from scratch.",
  ].join('');
  return withMessageId({ type: 'system', data: { content } });
}
