import type { SecretsVault } from './SecretsVault.ts';

/** The secret that a channel or an account names, or nothing when it cannot be had. */
export function resolveAlertSecret(vault: SecretsVault, ref: string | undefined): string | undefined {
  if (!ref || !vault.unlocked() || !vault.has(ref)) return undefined;
  try {
    return vault.get(ref);
  } catch {
    // Imported under another master key; the caller reports it as missing.
    return undefined;
  }
}
