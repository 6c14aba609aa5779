import type { ModelRequestBody, RequestMessage } from '../modelRequestRules.ts';

export interface Refusal {
  status: number;
  /** In the provider's own form. */
  body: unknown;
}

/** How one provider differs from the others: what it refuses, and what it attaches to its answers. */
export interface Provider {
  /** Says what the real one says to a request that it does not take. */
  refuse(body: ModelRequestBody, path: string): Refusal | undefined;
  /** The members of a streamed delta, or of a whole message, that bring a thought. */
  think(text: string): Record<string, unknown>;
  callId?(number: number): string;
  /** What comes with the first call of an answer. */
  sign?(callId: string): Record<string, unknown>;
  /** The tokens of an answer, thoughts included, for which a request need not ask. */
  answerLimit?: number;
}

export function refuse(message: string, more: { status?: number; [field: string]: unknown } = {}): Refusal {
  const { status = 400, ...fields } = more;
  return { status, body: { error: { message, type: 'invalid_request_error', ...fields } } };
}

export function findUnknownField(record: object, known: readonly string[]): string | undefined {
  return Object.keys(record).find((field) => !known.includes(field));
}

/** The answers among the messages, with their places. */
export function answersOf({ messages }: ModelRequestBody): [index: number, answer: RequestMessage][] {
  return [...messages.entries()].filter(([, { role }]) => role === 'assistant');
}
