/** The text to show for whatever was thrown; never blank. */
export function toErrorMessage(failure: unknown): string {
  const text = failure instanceof Error ? failure.message : failure;
  return typeof text === 'string' && text.trim() ? text : 'Operation failed.';
}
