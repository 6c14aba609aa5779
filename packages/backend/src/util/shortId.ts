import { randomUUID } from 'node:crypto';

/** The prefix and the beginning of a fresh UUID, as in "slo-1b9d6bcd". */
export function shortId(prefix: string, length = 8): string {
  return `${prefix}-${randomUUID().slice(0, length)}`;
}
