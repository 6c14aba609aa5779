/** An id for a record that people keep: the prefix, the time and a random part, as in "ssh-mfz1k3c0-4fk2q9xa". */
export function createRecordId(prefix: string, randomLength = 8): string {
  return `${prefix}-${Date.now().toString(36)}-${Math.random()
    .toString(36)
    .slice(2, 2 + randomLength)}`;
}
