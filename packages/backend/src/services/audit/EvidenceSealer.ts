import type { AuditLedger } from './AuditLedger.ts';
import type { AuditRecord, Verification } from './AuditRecord.ts';
import { computeChainHash, computeMerkleRoot, verifyMerkleRoot } from './auditHashes.ts';

/** What the audit trail held at one moment. */
export interface EvidenceBundle {
  merkleRoot: string;
  recordCount: number;
  /** The times of the first and the last record; 0 without records. */
  fromAt: number;
  toAt: number;
  tipHash: string;
  recordHashes: string[];
  sealedAt: number;
  sealId: string;
}

/** Seals the audit trail, so that a set of records can later be proven complete and unchanged. */
export class EvidenceSealer {
  readonly #now: () => number;
  readonly #bundles: EvidenceBundle[] = [];

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.#now = now;
  }

  seal(ledger: AuditLedger, sealId?: string): EvidenceBundle {
    const records = ledger.list();
    const recordHashes = records.map(({ hash }) => hash);
    const sealedAt = this.#now();
    const bundle = {
      merkleRoot: computeMerkleRoot(recordHashes),
      recordCount: records.length,
      fromAt: records[0]?.at ?? 0,
      toAt: records.at(-1)?.at ?? 0,
      tipHash: ledger.tip(),
      recordHashes,
      sealedAt,
      sealId: sealId ?? `seal-${sealedAt.toString(36)}`,
    };
    this.#bundles.push(bundle);
    return bundle;
  }

  verify(bundle: EvidenceBundle, records: readonly (AuditRecord | null)[]): Verification {
    const invalid = (detail: string) => ({ valid: false, detail });
    if (records.length !== bundle.recordCount) {
      return invalid(`record count mismatch: expected ${bundle.recordCount}, got ${records.length}`);
    }
    const hashes = records.map((record) => record?.hash ?? '');
    if (hashes.length > 0 && hashes.at(-1) !== bundle.tipHash) return invalid('tip hash mismatch');
    if (!verifyMerkleRoot(hashes, bundle.merkleRoot)) return invalid('Merkle root mismatch');
    // So far only the hashes are proven, not that the texts still belong to them.
    const edited = records.findIndex((record) => !record || record.hash !== computeChainHash(record));
    return edited < 0 ? { valid: true } : invalid(`hash mismatch at seq ${edited + 1}`);
  }

  listBundles(): EvidenceBundle[] {
    return [...this.#bundles];
  }

  latest(): EvidenceBundle | undefined {
    return this.#bundles.at(-1);
  }
}
