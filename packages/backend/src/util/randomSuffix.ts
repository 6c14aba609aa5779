import { randomInt } from 'node:crypto';

/** Six random letters and digits, which tell apart ids that are made in the same millisecond. */
export function randomSuffix(): string {
  return randomInt(36 ** 6)
    .toString(36)
    .padStart(6, '0');
}
