import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { APIConnectionError, APIError } from 'openai/core/error';
import { redactionMarker } from '../../../redaction/redactText.ts';

/** Local servers take any word as a key; such a word is no secret and may stand in every message. */
const MIN_API_KEY_LENGTH = 8;
const MAX_UPSTREAM_REASON_LENGTH = 1000;

/** A failed model request, whether the provider refused it, reported an error in its stream, or was not reached. */
export class ModelRequestError extends Error {
  override readonly name = 'ModelRequestError';
  /** The HTTP status, or the status that an error inside a stream names. */
  readonly status?: number;
  readonly code?: string;
  /** The provider's own error object. */
  readonly error?: Record<string, unknown>;
  /** The provider took the request and then failed at it, which is as passing as a lost connection. */
  readonly brokeOff?: true;
  /** How long the provider wants to be left alone. */
  readonly retryAfterMs?: number;

  constructor(message: string, details: Omit<ModelRequestError, keyof Error> = {}) {
    super(message);
    if (details.status !== undefined) this.status = details.status;
    if (details.code !== undefined) this.code = details.code;
    if (details.error !== undefined) this.error = details.error;
    if (details.brokeOff) this.brokeOff = true;
    if (details.retryAfterMs !== undefined) this.retryAfterMs = details.retryAfterMs;
  }
}

/** Whether the runtime's own client lost the connection while it read a body. */
export function isConnectionLoss(error: unknown): boolean {
  return error instanceof TypeError && error.message === 'terminated';
}

/** Gives every failure of the client one form, in which the key does not appear. */
export function toModelRequestError(failure: unknown, apiKey: string): ModelRequestError {
  const mask = (text: string) => maskApiKey(text, apiKey);
  if (failure instanceof APIError && !(failure instanceof APIConnectionError)) {
    const provider = isPlainObject(failure.error)
      ? JSON.parse(mask(JSON.stringify(failure.error)))
      : undefined;
    const status = failure.status ?? statusOf(provider);
    const retryAfterMs = readRetryAfter(failure.headers?.get('retry-after'));
    const text = [withoutMarkup(failure.message), readUpstreamReason(provider)].filter(Boolean).join(': ');
    const message = failure.status === undefined && status !== undefined ? `${status} ${text}` : text;
    return new ModelRequestError(mask(message), {
      ...(status !== undefined && { status }),
      ...(typeof failure.code === 'string' && { code: mask(failure.code) }),
      ...(provider && { error: provider }),
      ...(failure.status === undefined && status !== undefined && status >= 500 && { brokeOff: true }),
      ...(retryAfterMs !== undefined && { retryAfterMs }),
    });
  }
  const reason = mask(describeWithCause(failure));
  const message = isConnectionLoss(failure)
    ? `The connection was lost before the model's answer was complete: ${reason}`
    : reason;
  const code = failure instanceof Error && codeOf(rootCause(failure));
  return new ModelRequestError(message, code ? { code } : {});
}

/** A broker of models says only that the provider has failed, and puts that one's own words beside it. */
function readUpstreamReason(provider: PlainObject | undefined): string {
  const { raw } = asRecord(provider?.metadata);
  const text = typeof raw === 'string' ? raw : (JSON.stringify(raw) ?? '');
  return text.slice(0, MAX_UPSTREAM_REASON_LENGTH);
}

/** The header holds seconds or a date. */
function readRetryAfter(header: string | null | undefined): number | undefined {
  if (!header) return undefined;
  const seconds = Number(header);
  const wait = Number.isNaN(seconds) ? Date.parse(header) - Date.now() : seconds * 1000;
  return wait > 0 ? wait : undefined;
}

/**
 * Proxies answer with a whole page, of which only the title is meant for people; its other words would be read as the
 * cause of the failure.
 */
function withoutMarkup(message: string): string {
  const start = message.search(/<(?:!doctype|html)\b/i);
  if (start === -1) return message;
  const status = message.slice(0, start).trim();
  const title = /<title[^>]*>([^<]+)/i.exec(message)?.[1]?.trim() ?? 'The endpoint answered with a web page.';
  return title.startsWith(status) ? title : `${status} ${title}`;
}

/** Removes a key that an endpoint or a library quotes. */
export function maskApiKey(text: string, apiKey: string): string {
  return apiKey.length < MIN_API_KEY_LENGTH ? text : text.replaceAll(apiKey, redactionMarker('API_KEY'));
}

/** Errors inside a stream arrive with HTTP status 200 and name their own, if any, in the error object. */
function statusOf(provider: Record<string, unknown> | undefined): number | undefined {
  const status = [provider?.status, provider?.code].map(Number).find((value) => value >= 400 && value <= 599);
  return status;
}

function rootCause(error: Error): Error {
  return error.cause instanceof Error ? rootCause(error.cause) : error;
}

/** The message, with that of the underlying cause: what the network or the system said. */
export function describeWithCause(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const causes: Error[] = [];
  for (let cause = error.cause; cause instanceof Error; cause = cause.cause) causes.push(cause);
  const reasons = causes.map((cause) => cause.message || codeOf(cause) || cause.name);
  return reasons.length === 0 ? error.message : `${error.message} (${reasons.join(': ')})`;
}

function codeOf(error: Error): string | undefined {
  return 'code' in error && typeof error.code === 'string' ? error.code : undefined;
}
