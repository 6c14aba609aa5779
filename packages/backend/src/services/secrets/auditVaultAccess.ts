import type { AuditLedger } from '../audit/AuditLedger.ts';
import type { VaultAction } from './SecretsVault.ts';

/** The vault's audit hook: each access becomes a record of the trail. */
export function auditVaultAccess(ledger: AuditLedger): (action: VaultAction, key: string) => void {
  return (action, key) => {
    ledger.append({
      kind: 'config_change',
      actor: 'secrets-vault',
      target: key,
      summary: `secret ${action}`,
      detail: { action },
    });
  };
}
