import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isTooLong } from './lengthRefusals.ts';

export interface FailoverCandidate {
  /** The provider's model id; no model stands twice in a chain. */
  model: string;
  label?: string;
  /** The model entry that is meant: several may name one model, each at another provider. */
  itemId?: string;
}

export interface FailoverAttempt {
  model: string;
  ok: boolean;
  reason?: string;
  /** Retries included. */
  durationMs: number;
}

export type FailoverResult<T> =
  | { attempts: FailoverAttempt[]; value: T; usedModel: string; error?: undefined }
  | { attempts: FailoverAttempt[]; error: unknown; usedModel?: undefined };

export const FAILOVER_ERROR_PATTERNS: readonly { reason: string; pattern: RegExp }[] = [
  { reason: 'rate-limited', pattern: /\b429\b|rate.?limit|too many requests|quota/i },
  {
    reason: 'provider-5xx',
    pattern: /\b5\d\d\b|internal server error|bad gateway|service unavailable|upstream/i,
  },
  {
    reason: 'network',
    pattern: /network|fetch failed|ECONNREFUSED|ETIMEDOUT|EAI_AGAIN|ENOTFOUND|socket hang up/i,
  },
  { reason: 'auth', pattern: /\b401\b|unauthorized|invalid api key|authentication/i },
  { reason: 'model-unavailable', pattern: /overloaded|capacity|model .* not found|no such model/i },
];

/** Failures of the request itself, which every model would refuse, and the user's own stop. */
export const NON_FAILOVER_PATTERNS: readonly RegExp[] = [
  /invalid request|malformed|bad request|\b400\b/i,
  /aborted|AbortError/i,
];

export function isFailoverEligible(error: unknown): { eligible: boolean; reason: string } {
  const message = messageOf(error);
  if (isTooLong(error) || NON_FAILOVER_PATTERNS.some((pattern) => pattern.test(message))) {
    return { eligible: false, reason: 'non-failover-error' };
  }
  const match = FAILOVER_ERROR_PATTERNS.find(({ pattern }) => pattern.test(message));
  return { eligible: true, reason: match?.reason ?? 'unknown-error' };
}

export function buildFailoverChain(
  primary: FailoverCandidate,
  fallbacks: readonly FailoverCandidate[] | undefined,
): FailoverCandidate[] {
  const chain = new Map([[primary.model, primary]]);
  for (const fallback of Array.isArray(fallbacks) ? fallbacks : []) {
    if (fallback.model && !chain.has(fallback.model)) chain.set(fallback.model, fallback);
  }
  return [...chain.values()];
}

/** Tries the candidates in order until one succeeds or fails in a way that the others would repeat. */
export async function withModelFailover<T>(
  chain: readonly FailoverCandidate[],
  operation: (candidate: FailoverCandidate) => Promise<T>,
  { onAttempt }: { onAttempt?: (attempt: FailoverAttempt) => void } = {},
): Promise<FailoverResult<T>> {
  const attempts: FailoverAttempt[] = [];
  const record = (attempt: FailoverAttempt) => {
    attempts.push(attempt);
    onAttempt?.(attempt);
  };
  let lastError: unknown = new Error('model failover chain is empty — no candidates to try');
  for (const candidate of chain) {
    const startedAt = performance.now();
    const measure = () => Math.round(performance.now() - startedAt);
    let value: T;
    try {
      value = await operation(candidate);
    } catch (error) {
      const { eligible, reason } = isFailoverEligible(error);
      record({ model: candidate.model, ok: false, reason, durationMs: measure() });
      if (!eligible) return { attempts, error };
      lastError = error;
      continue;
    }
    record({ model: candidate.model, ok: true, durationMs: measure() });
    return { attempts, value, usedModel: candidate.model };
  }
  return { attempts, error: lastError };
}
