import { randomUUID } from 'node:crypto';
import { FEEDBACK_TIMEOUT_MS, type FeedbackWaiter } from '@tovrel/shared/chat/messageFeedback.ts';
import { abortIfNeeded, createAbortError, untilAborted } from '../../../../util/async/abort.ts';
import { present } from '../../../../util/present.ts';
import type { CommandApprovalRequest } from './CommandPolicy.ts';

/** Messages whose earlier questions are remembered; a tool call asks its questions within minutes. */
const REMEMBERED_MESSAGES = 1000;

/**
 * Asks the user about commands. One tool call may have several questions: they are asked one after the other, each
 * under an id of its own, so that no late reply to one answers the next.
 */
export class CommandApprovals {
  readonly #hooks: { readonly waitForFeedback?: FeedbackWaiter };
  /** The end of all questions of each message. */
  readonly #questions = new Map<string, Promise<unknown>>();

  constructor(hooks: { readonly waitForFeedback?: FeedbackWaiter }) {
    this.#hooks = hooks;
  }

  /** Answers whether the user allowed the command; no answer in time refuses it. */
  async request(request: CommandApprovalRequest): Promise<boolean> {
    const { sessionId, messageId, command, toolName, tabName, sendEvent, signal } = request;
    const { waitForFeedback } = this.#hooks;
    if (!waitForFeedback) throw new Error('Feedback waiter is not initialized');
    abortIfNeeded(signal);
    const previous = this.#questions.get(messageId);
    const ask = async () => {
      if (previous) await previous;
      abortIfNeeded(signal);
      const approvalId = previous ? randomUUID() : messageId;
      const question = { approvalId, command, toolName, messageId, ...present({ tabName }) };
      sendEvent(sessionId, { type: 'command_ask', ...question });
      const reply = await waitForFeedback(approvalId);
      // The command is reported as rejected, which the user would know nothing of.
      if (reply === null && !signal?.aborted) {
        sendEvent(sessionId, {
          type: 'alert',
          messageId: `unanswered-${approvalId}`,
          message: `Nobody answered for ${FEEDBACK_TIMEOUT_MS / 60_000} minutes, which counts as a rejection: ${command}`,
          level: 'warning',
        });
      }
      return reply?.decision === 'allow';
    };
    const answer = untilAborted(ask(), signal, createAbortError);
    this.#questions.delete(messageId);
    this.#questions.set(messageId, Promise.allSettled([previous, answer]));
    if (this.#questions.size > REMEMBERED_MESSAGES) {
      this.#questions.delete(this.#questions.keys().next().value!);
    }
    return answer;
  }
}
