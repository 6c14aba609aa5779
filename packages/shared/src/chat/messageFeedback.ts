/** What a client submits for a message: an approval answer, or the wish to stop waiting for a command. */
export interface MessageFeedback {
  type?: string;
  decision?: string;
  [key: string]: unknown;
}

/** How long a question waits for its reply, and a reply for its question. */
export const FEEDBACK_TIMEOUT_MS = 120_000;

/** Resolves with what the user submits for a message, or with null when nothing comes in time. */
export type FeedbackWaiter = (messageId: string, timeoutMs?: number) => Promise<MessageFeedback | null>;
