import { shortId } from '../../util/shortId.ts';
import type { AuditEvent, AuditRecord, Verification } from './AuditRecord.ts';
import { computeChainHash, GENESIS_HASH } from './auditHashes.ts';

/** An append-only trail in which changing, dropping or moving a record breaks the chain at a known place. */
export class AuditLedger {
  readonly #now: () => number;
  #records: AuditRecord[] = [];
  /** Kept apart from the records, which callers share: no later record vouches for the last one. */
  #tip = GENESIS_HASH;

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.#now = now;
  }

  append({ kind, actor, target, summary, detail, at = this.#now() }: AuditEvent): AuditRecord {
    // A copy, as an export will hold it: what the caller does to its own afterwards must not break the chain.
    const kept = detail && { detail: JSON.parse(JSON.stringify(detail)) };
    const content = { kind, actor, target, summary, ...kept, at, seq: this.#records.length + 1 };
    const prevHash = this.tip();
    const hash = computeChainHash({ ...content, prevHash });
    const record = { id: shortId('audit', 12), ...content, hash, prevHash };
    this.#records.push(record);
    this.#tip = hash;
    return record;
  }

  list(): AuditRecord[] {
    return [...this.#records];
  }

  listByKind(kind: string): AuditRecord[] {
    return this.#records.filter((record) => record.kind === kind);
  }

  listByTarget(target: string): AuditRecord[] {
    return this.#records.filter((record) => record.target === target);
  }

  listByActor(actor: string): AuditRecord[] {
    return this.#records.filter((record) => record.actor === actor);
  }

  /** Both bounds count. */
  listInRange(from: number, to: number): AuditRecord[] {
    return this.#records.filter(({ at }) => from <= at && at <= to);
  }

  verify(): Verification {
    const chain = verifyChain(this.#records);
    if (!chain.valid || tipOf(this.#records) === this.#tip) return chain;
    const seq = this.#records.length;
    return { valid: false, brokenAt: seq, detail: `hash mismatch at seq ${seq}` };
  }

  tip(): string {
    return this.#tip;
  }

  size(): number {
    return this.#records.length;
  }

  export(): string {
    return JSON.stringify(this.#records, null, 2);
  }

  /** Replaces all records by those of an export, unless its chain is broken. */
  import(json: string): { imported: number; valid: boolean; detail?: string } {
    const refuse = (detail?: string) => ({ imported: 0, valid: false, detail });
    let records: unknown;
    try {
      records = JSON.parse(json);
    } catch {
      return refuse('invalid JSON');
    }
    if (!Array.isArray(records)) return refuse('not an array');
    const { valid, detail } = verifyChain(records);
    if (!valid) return refuse(detail);
    this.#records = records;
    this.#tip = tipOf(records);
    return { imported: records.length, valid: true };
  }
}

function tipOf(records: readonly AuditRecord[]): string {
  return records.at(-1)?.hash ?? GENESIS_HASH;
}

function verifyChain(records: readonly (AuditRecord | null)[]): Verification {
  let prevHash = GENESIS_HASH;
  for (const [index, record] of records.entries()) {
    const broken = (detail: string) => ({ valid: false, brokenAt: record?.seq, detail });
    const seq = index + 1;
    if (record?.seq !== seq) {
      return broken(`seq mismatch: expected ${seq}, got ${JSON.stringify(record?.seq)}`);
    }
    if (typeof record.prevHash !== 'string' || record.hash !== computeChainHash(record)) {
      return broken(`hash mismatch at seq ${seq}`);
    }
    if (record.prevHash !== prevHash) return broken(`prevHash mismatch at seq ${seq}`);
    prevHash = record.hash;
  }
  return { valid: true };
}
