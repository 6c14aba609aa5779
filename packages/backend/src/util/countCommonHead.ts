/**
 * How many leading items are the same values in both lists. `Object.is` compares references alone, where `===` reads
 * every object first: several times slower over a long conversation.
 */
export function countCommonHead(before: readonly unknown[], after: readonly unknown[]): number {
  const limit = Math.min(before.length, after.length);
  let count = 0;
  while (count < limit && Object.is(before[count], after[count])) count++;
  return count;
}
