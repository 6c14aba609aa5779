import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * Names the blocks and lists that stand in a stored document but not, or not whole, in the one that was made of it. A
 * newer version may have written them, or a hand that has slipped.
 */
export function findLostBlocks(stored: unknown, kept: unknown, path = ''): string[] {
  if (typeof stored !== 'object' || stored === null) return [];
  const isKept = Array.isArray(stored)
    ? Array.isArray(kept) && kept.length >= stored.length
    : isPlainObject(kept);
  if (!isKept) return [path];
  const members = kept as Record<string, unknown>;
  return Object.entries(stored).flatMap(([name, member]) =>
    findLostBlocks(member, members[name], path ? `${path}.${name}` : name),
  );
}
