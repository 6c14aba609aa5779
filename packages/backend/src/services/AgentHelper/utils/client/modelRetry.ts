import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { createAbortError, isAbortError, waitWithSignal } from '../../../../util/async/abort.ts';
import { errorText } from './errorText.ts';
import { saysTooLong } from './lengthRefusals.ts';
import { ModelRequestError } from './ModelRequestError.ts';

const log = logger('AgentService');

/** Attempts in all: the first call and up to three retries. */
export const MODEL_RETRY_MAX = 4;
/** The pause after the first failed attempt, after the second, and so on. */
export const MODEL_RETRY_DELAYS_MS: readonly number[] = [1000, 2000, 4000, 6000];
/** A provider that asks for a longer pause is not busy but out of quota, and the user learns that soon. */
const MAX_RETRY_AFTER_MS = 60_000;

/** Between two questions to a server that still loads its model, which takes minutes. */
const LOADING_PAUSE_MS = 3000;

/** Tells the user of pauses that are worth a word. Whoever cannot tell gets only short ones. */
export interface PauseAnnouncer {
  /** The provider has asked for a longer pause before that attempt. */
  longPause(attempt: number, delayMs: number): void;
  /** The server still loads the model, which is waited for like a silent one: until the signal ends it. */
  loading(): void;
}

/** Words of failures that a second attempt would only repeat; they win over the transient ones. */
const LASTING_FAILURES = [
  'empty unusable response',
  'cannot read properties of undefined',
  'cannot read properties of null',
  'is not a function',
  'bad request',
  'invalid_request',
  'validation',
  'unsupported',
  'malformed',
  'unauthorized',
  'forbidden',
  'model_not_found',
  'insufficient_quota',
  'invalid api key',
  'invalid_api_key',
];

const TRANSIENT_FAILURES = [
  'econnreset',
  'econnrefused',
  'etimedout',
  'esockettimedout',
  'epipe',
  'enotfound',
  'eai_again',
  'socket hang up',
  'network',
  'fetch failed',
  'connection reset',
  'connection error',
  'premature close',
  'timed out',
  'timeout',
  'terminated',
  'rate limit',
  'overloaded',
  'server error',
  'bad gateway',
  'service unavailable',
  'gateway timeout',
];

/** As whole words: a count of tokens may hold the same digits. */
const TRANSIENT_STATUS = /\b(429|502|503|504)\b/;

/**
 * Runs `fn` until it succeeds. Transient failures are repeated after a pause that ends at once when the signal
 * fires; every other failure, and the last one, reaches the caller unchanged. Only a caller with an `announcer` waits as
 * long as the provider asks, or loads the model.
 */
export async function invokeWithRetry<T>(
  fn: (attempt: number) => Promise<T>,
  maxRetries = MODEL_RETRY_MAX,
  delays: readonly number[] = MODEL_RETRY_DELAYS_MS,
  signal?: AbortSignal,
  announcer?: PauseAnnouncer,
): Promise<T> {
  let isLoading = false;
  for (let attempt = 0; ; attempt++) {
    if (signal?.aborted) throw createAbortError();
    try {
      return await fn(attempt);
    } catch (error) {
      if (announcer && isStillLoading(error)) {
        if (!isLoading) announcer.loading();
        isLoading = true;
        attempt--;
        await waitWithSignal(LOADING_PAUSE_MS, signal);
        continue;
      }
      if (attempt + 1 >= maxRetries || !isRetryableError(error)) throw error;
      let delay = delays[attempt] ?? 0;
      const retryAfter = error instanceof ModelRequestError ? (error.retryAfterMs ?? 0) : 0;
      if (announcer && retryAfter > delay && retryAfter <= MAX_RETRY_AFTER_MS) {
        delay = retryAfter;
        announcer.longPause(attempt + 1, delay);
      }
      log.warn(
        `Model invocation failed (Attempt ${attempt + 1}/${maxRetries}). ` +
          `Error: ${messageOf(error)}. Retrying in ${delay}ms...`,
      );
      await waitWithSignal(delay, signal);
    }
  }
}

function isStillLoading(error: unknown): boolean {
  const text = errorText(error);
  return /\b503\b/.test(text) && /\bloading\b/.test(text);
}

export function isRetryableError(error: unknown): boolean {
  // A parser's message quotes the text it met, whose words say nothing about the connection.
  if (isAbortError(error) || error instanceof SyntaxError) return false;
  const text = errorText(error);
  const reasons = finishReasonsIn(text);
  if (reasons.includes('error')) return true;
  if (reasons.length > 0 && reasons.every((reason) => reason === 'length' || reason === 'content_filter')) {
    return false;
  }
  if (saysTooLong(text) || LASTING_FAILURES.some((words) => text.includes(words))) return false;
  if (error instanceof ModelRequestError && error.brokeOff) return true;
  return TRANSIENT_STATUS.test(text) || TRANSIENT_FAILURES.some((words) => text.includes(words));
}

/** The reasons listed behind "finish_reason=" in the failure of an empty answer. */
function finishReasonsIn(text: string): string[] {
  const list = /finish_reason=([^.)]*)/.exec(text)?.[1] ?? '';
  return list.split(/[,\s]+/).filter((reason) => reason !== '');
}
