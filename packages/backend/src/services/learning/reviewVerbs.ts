/** Commands that deserve a second pair of eyes; the first row that matches names the command. */
export const REVIEW_VERBS: readonly { id: string; pattern: RegExp }[] = [
  { id: 'Install-ADDSForest', pattern: /\bInstall-ADDSForest\b/i },
  { id: 'Add-Computer', pattern: /\bAdd-Computer\b/i },
  { id: 'djoin', pattern: /\bdjoin(?:\.exe)?\b/i },
  { id: 'Set-SmbServerConfiguration', pattern: /\bSet-SmbServerConfiguration\b/i },
  { id: 'authorize-security-group-ingress', pattern: /\bauthorize-security-group-ingress\b/i },
  { id: 'Remove-Item -Recurse', pattern: /\bRemove-Item\b.*-(?:Recurse|Force)\b/i },
  { id: 'Format-Volume', pattern: /\bFormat-Volume\b/i },
];

export function matchReviewVerb(command: string): string | undefined {
  return REVIEW_VERBS.find(({ pattern }) => pattern.test(command))?.id;
}
