import { randomUUID } from 'node:crypto';
import { abortIfNeeded, createAbortError, untilAborted } from '../util/async/abort.ts';
import { present } from '../util/present.ts';
import type { CommandApprovalRequest, MessageFeedback } from './CommandPolicy.ts';

/** Resolves with what the user submits for a message, or with null when nothing comes in time. */
export type FeedbackWaiter = (messageId: string, timeoutMs?: number) => Promise<MessageFeedback | null>;

/** Messages whose earlier questions are remembered; a tool call asks its questions within minutes. */
const REMEMBERED_MESSAGES = 1000;

/**
 * Asks the user about commands. One tool call may have several questions: they are asked one after the other, each
 * under an id of its own, so that no late reply to one answers the next.
 */
export class CommandApprovals {
  #waiter: FeedbackWaiter | undefined;
  /** The end of the newest question of each message. */
  readonly #questions = new Map<string, Promise<unknown>>();

  setFeedbackWaiter(waiter: FeedbackWaiter): void {
    this.#waiter = waiter;
  }

  async request(request: CommandApprovalRequest): Promise<boolean> {
    const waiter = this.#waiter;
    if (!waiter) throw new Error('Feedback waiter is not initialized');
    abortIfNeeded(request.signal);
    const answer = askInTurn(request, waiter, this.#questions.get(request.messageId));
    this.#remember(
      request.messageId,
      answer.catch(() => undefined),
    );
    return untilAborted(answer, request.signal, createAbortError);
  }

  #remember(messageId: string, question: Promise<unknown>): void {
    this.#questions.delete(messageId);
    this.#questions.set(messageId, question);
    if (this.#questions.size > REMEMBERED_MESSAGES) {
      this.#questions.delete(this.#questions.keys().next().value!);
    }
  }
}

async function askInTurn(
  request: CommandApprovalRequest,
  waiter: FeedbackWaiter,
  previous: Promise<unknown> | undefined,
): Promise<boolean> {
  if (previous) {
    await previous;
    abortIfNeeded(request.signal);
  }
  const approvalId = previous ? randomUUID() : request.messageId;
  return untilAborted(ask(request, approvalId, waiter), request.signal, createAbortError);
}

async function ask(
  request: CommandApprovalRequest,
  approvalId: string,
  waiter: FeedbackWaiter,
): Promise<boolean> {
  const { sessionId, messageId, command, toolName, tabName, sendEvent } = request;
  const question = { approvalId, command, toolName, messageId, ...present({ tabName }) };
  sendEvent(sessionId, { type: 'command_ask', ...question });
  const reply = await waiter(approvalId);
  return reply?.decision === 'allow';
}
