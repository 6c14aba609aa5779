import { singleLine } from '../../util/text/singleLine.ts';

/** A model's reason on one line, for the log. */
export function normalizeLogReason(reason: unknown): string {
  return singleLine(String(reason ?? '')) || 'no reason provided';
}
