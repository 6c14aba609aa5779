import { quotePowerShellString } from '../../util/text/quotePowerShellString.ts';

/** What people type out of habit at the start of a line, with what PowerShell has for it. */
const TRANSLATIONS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/^\s*cd\s+(?:\/d\s+)?/i, 'Set-Location -LiteralPath '],
  [/^\s*dir\s*$/i, 'Get-ChildItem'],
  [/^\s*type\s+/i, 'Get-Content '],
  [/^\s*cls\s*$/i, 'Clear-Host'],
  [/^\s*echo\s+/i, 'Write-Output '],
];

/** The script that does in `directory` what the command means there. */
export function translateCmdToPowerShell(command: string, directory: string | undefined): string {
  let script = command;
  for (const [pattern, replacement] of TRANSLATIONS) script = script.replace(pattern, replacement);
  return directory ? `${setLocation(directory)}; ${script}` : script;
}

function setLocation(directory: string): string {
  return `Set-Location -LiteralPath ${quotePowerShellString(directory)}`;
}
