/**
 * Writes the entries with the new one behind them. A server holds on to a change that a full disk has refused, so the
 * new entry is taken back: whoever is told of the failure makes the task once more, and both would run.
 */
export function appendOrNothing<Entry>(
  entries: Entry[],
  added: Entry,
  write: (entries: Entry[]) => void,
): void {
  try {
    write([...entries, added]);
  } catch (error) {
    try {
      write(entries);
    } catch {
      // The disk refuses this as well, but the server holds on to it.
    }
    throw error;
  }
}
