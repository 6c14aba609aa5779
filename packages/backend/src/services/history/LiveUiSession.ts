import type { UiMessage, UiSession } from '@tovrel/shared/chat/chatView.ts';
import { countCommonHead } from '../../util/countCommonHead.ts';

/**
 * A chat-view session in memory, and how much of it the store holds. Its messages are values: every change of the list
 * goes through here, and lowers the position from which the next flush writes.
 */
export class LiveUiSession {
  readonly session: UiSession;
  /** The first so many messages are stored exactly as they stand here. */
  persistedMessageCount: number;

  constructor(session: UiSession, persistedMessageCount = 0) {
    this.session = session;
    this.persistedMessageCount = persistedMessageCount;
  }

  get messages(): readonly UiMessage[] {
    return this.session.messages;
  }

  append(message: UiMessage): void {
    this.session.messages.push(message);
  }

  /** Puts a changed copy in the place of the message at `index`. */
  update(index: number, changes: Partial<UiMessage>): void {
    const { messages } = this.session;
    messages[index] = { ...messages[index]!, ...changes };
    this.persistedMessageCount = Math.min(this.persistedMessageCount, index);
  }

  /** Replaces the list after messages were removed, inserted or moved. */
  rearrange(messages: UiMessage[]): void {
    const unchangedCount = countCommonHead(this.session.messages, messages);
    this.persistedMessageCount = Math.min(this.persistedMessageCount, unchangedCount);
    this.session.messages = messages;
  }
}
