import { hash } from 'node:crypto';
import type { AuditRecord } from './AuditRecord.ts';

export const GENESIS_HASH = '0'.repeat(64);

type RecordContent = Omit<AuditRecord, 'id' | 'hash' | 'prevHash'>;

/** The hash of what a record says. The order of the keys is part of the format: exported trails depend on it. */
export function computeRecordHash({ kind, actor, target, summary, detail, at, seq }: RecordContent): string {
  return hash('sha256', JSON.stringify({ kind, actor, target, summary, detail, at, seq }));
}

/** The hash that ties a record's content to the record before it. */
export function computeChainHash(record: RecordContent & { prevHash: string }): string {
  return hash('sha256', computeRecordHash(record) + record.prevHash);
}

/** Hashes are joined as hex texts; the last of an odd number is paired with itself. */
export function computeMerkleRoot(hashes: readonly string[]): string {
  if (hashes.length <= 1) return hashes[0] ?? GENESIS_HASH;
  const parents: string[] = [];
  for (let left = 0; left < hashes.length; left += 2) {
    parents.push(hash('sha256', `${hashes[left]}${hashes[left + 1] ?? hashes[left]}`));
  }
  return computeMerkleRoot(parents);
}

export function verifyMerkleRoot(hashes: readonly string[], root: string): boolean {
  return computeMerkleRoot(hashes) === root;
}
