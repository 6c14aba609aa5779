import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AuditLedger } from '../audit/AuditLedger.ts';
import { auditVaultAccess } from './auditVaultAccess.ts';
import { SecretsVault } from './SecretsVault.ts';

test('values leave only through get, and each access is audited', () => {
  const ledger = new AuditLedger();
  let now = 0;
  const vault = new SecretsVault({ masterKey: 'm', now: () => ++now, onAudit: auditVaultAccess(ledger) });
  vault.set('db/root', 'first', { team: 'ops' });
  vault.set('db/root', 'hunter2 密');
  assert.throws(() => vault.get('other'), /secret not found: other/);
  const reference = `\${secret:db/root}`;
  assert.deepEqual(vault.resolveEnv({ A: reference, B: `x${reference}` }), {
    A: 'hunter2 密',
    B: `x${reference}`,
  });
  assert.deepEqual(vault.list({ labelKey: 'team' }), [
    { key: 'db/root', labels: { team: 'ops' }, createdAt: 1, updatedAt: 2 },
  ]);
  assert.doesNotMatch(vault.exportEncrypted() + ledger.export(), /hunter2/);
  assert.deepEqual([vault.delete('other'), vault.delete('db/root')], [false, true]);
  assert.deepEqual(
    ledger.list().map(({ detail }) => detail?.action),
    ['set', 'set', 'get', 'list', 'delete'],
  );
  for (const key of ['', '.a', '_a', 'a b', 'a\n', 'a'.repeat(129)]) {
    assert.throws(() => vault.set(key, 'v'), /invalid secret key/);
  }
});

test('an export opens under its own master key only', () => {
  const vault = new SecretsVault({ masterKey: 'm' });
  vault.set('a', 'value');
  const readWith = (masterKey: string, json = vault.exportEncrypted()) => {
    const other = new SecretsVault({ masterKey });
    assert.equal(other.importEncrypted(json), 1);
    return other.get('a');
  };
  assert.equal(readWith('m'), 'value');
  assert.throws(() => readWith('n'), /authenticate/);
  assert.throws(() => readWith(''), /locked/);
  assert.throws(() => readWith('m', '{"entries":[{"key":"a","blob":"x"},5]}'), /malformed secret blob/);
});
