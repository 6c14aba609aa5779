/** What went wrong, as a text for people, whatever was thrown. */
export function messageOf(error: unknown): string {
  // A name with several addresses, none of which can be reached: one error for each, and no message for them all.
  if (error instanceof AggregateError && !error.message) return error.errors.map(messageOf).join(', ');
  return error instanceof Error ? error.message : String(error);
}
