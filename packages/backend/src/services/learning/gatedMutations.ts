export interface GatedMutation {
  id: string;
  /** The kind of probe that a chat session must have recorded before such a command may run in it. */
  requireProbeTag: string;
}

/** Commands that are hard to take back; the first row that matches decides. */
export const GATED_MUTATIONS: readonly (GatedMutation & { pattern: RegExp })[] = [
  { id: 'Add-Computer', pattern: /\bAdd-Computer\b/i, requireProbeTag: 'ad-join' },
  { id: 'Install-ADDSForest', pattern: /\bInstall-ADDSForest\b/i, requireProbeTag: 'ad-promo' },
  { id: 'djoin-provision', pattern: /\bdjoin(?:\.exe)?\s+\/provision\b/i, requireProbeTag: 'ad-join' },
  {
    id: 'Set-SmbServerConfiguration',
    pattern: /\bSet-SmbServerConfiguration\b/i,
    requireProbeTag: 'smb',
  },
  { id: 'sg-ingress', pattern: /\bauthorize-security-group-ingress\b/i, requireProbeTag: 'aws-sg' },
  { id: 'Remove-ADComputer', pattern: /\bRemove-ADComputer\b/i, requireProbeTag: 'ad-join' },
  { id: 'Format-Volume', pattern: /\bFormat-Volume\b/i, requireProbeTag: 'disk' },
  {
    id: 'Uninstall-WindowsFeature',
    pattern: /\bUninstall-WindowsFeature\b/i,
    requireProbeTag: 'windows-feature',
  },
];

export function matchGatedMutation(command: string): GatedMutation | undefined {
  const row = GATED_MUTATIONS.find(({ pattern }) => pattern.test(command));
  return row && { id: row.id, requireProbeTag: row.requireProbeTag };
}
