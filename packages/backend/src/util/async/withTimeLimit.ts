export class TimeLimitError extends Error {}

/** The promise's outcome, or a failure with `message` when it takes longer than `ms`. */
export async function withTimeLimit<T>(promise: Promise<T>, ms: number, message: string): Promise<T> {
  const limit = Promise.withResolvers<never>();
  const timer = setTimeout(() => limit.reject(new TimeLimitError(message)), ms);
  try {
    return await Promise.race([promise, limit.promise]);
  } finally {
    clearTimeout(timer);
  }
}
