/** A model's reason on one line, for the log. */
export function normalizeLogReason(reason: unknown): string {
  return (
    String(reason ?? '')
      .replaceAll(/\s+/g, ' ')
      .trim() || 'no reason provided'
  );
}
