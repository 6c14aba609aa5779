import { FEEDBACK_TIMEOUT_MS, type MessageFeedback } from '@tovrel/shared/chat/messageFeedback.ts';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('GatewayService');

/** Brings users' replies to the runs that wait for them, in whichever order the two arrive. */
export class FeedbackReplies {
  readonly #waiting = new Map<string, Set<(reply: MessageFeedback | null) => void>>();
  /** Replies that came before anybody asked, oldest first. */
  readonly #early = new Map<string, MessageFeedback[]>();

  submit(messageId: string, reply: MessageFeedback): void {
    const waiting = this.#waiting.get(messageId);
    if (waiting) for (const receive of waiting) receive(reply);
    else this.#keep(messageId, reply);
  }

  /** The reply, or null when none comes in time. */
  async wait(messageId: string, timeoutMs = FEEDBACK_TIMEOUT_MS): Promise<MessageFeedback | null> {
    const early = this.#early.get(messageId)?.[0];
    if (early !== undefined) {
      log.info(`Using cached feedback for messageId=${messageId}`);
      this.#drop(messageId, early);
      return early;
    }
    return new Promise((resolve) => {
      const receivers = this.#waiting.get(messageId) ?? new Set();
      this.#waiting.set(messageId, receivers);
      const receive = (reply: MessageFeedback | null) => {
        clearTimeout(timer);
        receivers.delete(receive);
        if (receivers.size === 0) this.#waiting.delete(messageId);
        resolve(reply);
      };
      const timer = setTimeout(receive, timeoutMs, null).unref();
      receivers.add(receive);
    });
  }

  /**
   * An approval and the wish to skip a wait come under the same id: each replaces an earlier reply of its own kind,
   * and neither the other.
   */
  #keep(messageId: string, reply: MessageFeedback): void {
    const others = (this.#early.get(messageId) ?? []).filter(({ type }) => type !== reply.type);
    this.#early.set(messageId, [...others, reply]);
    setTimeout(() => this.#drop(messageId, reply), FEEDBACK_TIMEOUT_MS).unref();
  }

  #drop(messageId: string, reply: MessageFeedback): void {
    const others = (this.#early.get(messageId) ?? []).filter((early) => early !== reply);
    if (others.length > 0) this.#early.set(messageId, others);
    else this.#early.delete(messageId);
  }
}
