import { APIConnectionError, APIError } from 'openai';

/** A failed model request, whether the provider refused it, reported an error in its stream, or was not reached. */
export class ModelRequestError extends Error {
  override readonly name = 'ModelRequestError';
  /** The HTTP status, or the status that an error inside a stream names. */
  readonly status?: number;
  readonly code?: string;
  /** The provider's own error object. */
  readonly error?: Record<string, unknown>;

  constructor(
    message: string,
    details: { status?: number; code?: string; error?: Record<string, unknown>; cause?: unknown } = {},
  ) {
    super(message, { cause: details.cause });
    if (details.status !== undefined) this.status = details.status;
    if (details.code !== undefined) this.code = details.code;
    if (details.error !== undefined) this.error = details.error;
  }
}

/** Gives every failure of the client one form; the key, which some providers echo, is masked in it. */
export function toModelRequestError(failure: unknown, apiKey: string): Error {
  const mask = (text: string) => (apiKey === '' ? text : text.replaceAll(apiKey, '[REDACTED:API_KEY]'));
  if (failure instanceof APIConnectionError) {
    const cause = rootCause(failure);
    const reason = cause === failure ? '' : ` ${describe(failure.cause)}`;
    return new ModelRequestError(mask(`${failure.message}${reason}`), { cause });
  }
  if (failure instanceof APIError) {
    const provider = isRecord(failure.error) ? JSON.parse(mask(JSON.stringify(failure.error))) : undefined;
    const status = failure.status ?? statusOf(provider);
    const message =
      failure.status === undefined && status !== undefined ? `${status} ${failure.message}` : failure.message;
    return new ModelRequestError(mask(message), {
      ...(status !== undefined && { status }),
      ...(typeof failure.code === 'string' && { code: mask(failure.code) }),
      ...(provider && { error: provider }),
    });
  }
  if (failure instanceof TypeError && failure.message === 'terminated') {
    const message = `The connection was lost before the model's answer was complete: ${describe(failure)}`;
    return new ModelRequestError(message, { cause: rootCause(failure) });
  }
  return failure instanceof Error ? failure : new Error(mask(String(failure)));
}

/** Errors inside a stream arrive with HTTP status 200 and name their own, if any, in the error object. */
function statusOf(provider: Record<string, unknown> | undefined): number | undefined {
  const status = [provider?.status, provider?.code].map(Number).find((value) => value >= 400 && value <= 599);
  return status;
}

function rootCause(error: Error): Error {
  return error.cause instanceof Error ? rootCause(error.cause) : error;
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = rootCause(error);
  if (cause === error) return error.message;
  return `${error.message} (${cause.message || ('code' in cause && String(cause.code)) || cause.name})`;
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
