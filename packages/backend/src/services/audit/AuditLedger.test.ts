/*
 * Pins down the hash format of the audit trail and tries out ways of tampering with it. Ledgers
 * with a fixed clock supply predictable records, which are then edited, dropped, swapped or given
 * new hashes. Each forgery is put before the chain check of an import and before a seal taken
 * earlier, since the two find different things. The last tests cover records altered inside a
 * living ledger and imports that are refused or continued.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { test } from 'node:test';
import { AuditLedger } from './AuditLedger.ts';
import type { AuditRecord } from './AuditRecord.ts';
import { computeChainHash } from './auditHashes.ts';
import { EvidenceSealer } from './EvidenceSealer.ts';

const sha = (text: string) => hash('sha256', text);

/**
 * Records with an odd n carry a detail, the others none. The fixed time of 7 makes the hashes
 * reproducible.
 */
function ledgerOf(count: number): AuditLedger {
  const ledger = new AuditLedger({ now: () => 7 });
  for (let n = 0; n < count; n++) {
    const detail = n % 2 ? { n } : undefined;
    ledger.append({ kind: 'k', actor: 'a', target: 't', summary: `é${n}`, detail });
    // Changes the caller's object after the append: the ledger must have kept its own copy, with n
    // still 1 in the second record.
    if (detail) detail.n = -1;
  }
  return ledger;
}

test('hashes and the Merkle root follow the exported format', () => {
  const ledger = ledgerOf(3);
  const [a, b, c] = ledger.list().map((record) => record.hash) as [string, string, string];
  const fields = '"kind":"k","actor":"a","target":"t"';
  // Written out by hand so that a change in key order or encoding shows up. The absent detail
  // leaves no key in the JSON, and the first record is chained to 64 zeros.
  assert.equal(a, sha(sha(`{${fields},"summary":"é0","at":7,"seq":1}`) + '0'.repeat(64)));
  assert.equal(b, sha(sha(`{${fields},"summary":"é1","detail":{"n":1},"at":7,"seq":2}`) + a));
  // Three hashes make two parents, (a, b) and (c, c), as the odd one is paired with itself.
  assert.equal(new EvidenceSealer().seal(ledger).merkleRoot, sha(sha(a + b) + sha(c + c)));
  assert.deepEqual(ledger.verify(), { valid: true });
});

test('changing, dropping or swapping any record is found', () => {
  const ledger = ledgerOf(5);
  const sealer = new EvidenceSealer();
  const bundle = sealer.seal(ledger);
  const records = ledger.list();
  assert.deepEqual(sealer.verify(bundle, records), { valid: true });
  for (const [index, record] of records.entries()) {
    const isLast = index === records.length - 1;
    // The last record is swapped with the first, so that each index has a partner.
    const next = (index + 1) % records.length;
    const edited = { ...record, summary: 'forged' };
    // An export alone cannot know that its end was cut off or made anew; that is what a seal is for.
    const cases: [AuditRecord[], breaksChain: boolean][] = [
      [records.with(index, edited), true],
      [records.with(index, records[next]!).with(next, record), true],
      [records.with(index, { ...edited, hash: computeChainHash(edited) }), !isLast],
      [records.toSpliced(index, 1), !isLast],
    ];
    // With a recomputed hash, a forged record passes by itself, but the next one still names the
    // old hash in its prevHash. The last has no next one, so there the import succeeds and the
    // seal alone objects.
    for (const [forged, breaksChain] of cases) {
      assert.equal(new AuditLedger().import(JSON.stringify(forged)).valid, !breaksChain);
      assert.equal(sealer.verify(bundle, forged).valid, false);
    }
  }
});

test('a last record that was made anew in the ledger is found, also after the next one has come', () => {
  const imported = new AuditLedger();
  imported.import(ledgerOf(3).export());
  // An import sets the remembered tip too, so both ledgers must notice the change.
  for (const ledger of [ledgerOf(3), imported]) {
    assert.deepEqual(ledger.verify(), { valid: true });
    // list() copies the array but not the records, so the edits below reach the ledger's own
    // record.
    const last = ledger.list()[2]!;
    last.summary = 'forged';
    last.hash = computeChainHash(last);
    assert.deepEqual(ledger.verify(), { valid: false, brokenAt: 3, detail: 'hash mismatch at seq 3' });
    // The new record takes its prevHash from the remembered tip, not from the forged record, so
    // the break moves from seq 3 to seq 4.
    ledger.append({ kind: 'k', actor: 'a', target: 't', summary: 's' });
    assert.deepEqual(ledger.verify(), { valid: false, brokenAt: 4, detail: 'prevHash mismatch at seq 4' });
  }
});

test('a refused import leaves the ledger alone, a good one is continued', () => {
  const ledger = ledgerOf(1);
  const details = ['{', '{}', '[null]', '[{"seq":1}]'].map((json) => ledger.import(json).detail);
  assert.deepEqual(details, [
    'invalid JSON',
    'not an array',
    'seq mismatch: expected 1, got undefined',
    'hash mismatch at seq 1',
  ]);
  // The record from before the four refusals is still there.
  assert.equal(ledger.size(), 1);
  assert.deepEqual(ledger.import(ledgerOf(3).export()), { imported: 3, valid: true });
  // The numbering goes on after the three imported records, not after the one they replaced.
  assert.equal(ledger.append({ kind: 'k', actor: 'a', target: 't', summary: 's' }).seq, 4);
  assert.ok(ledger.verify().valid);
});
