import { quotePowerShellString } from '../../util/text/quotePowerShellString.ts';
import { findProperty, objectText } from './clixml.ts';
import type { XmlElement } from './xml.ts';

/** What a runspace tells of itself behind a command. */
export interface RunspaceReport {
  directory: string;
  /** The exit code of the last program that has run; 0 when there was none or the script went well after it. */
  exitCode: number;
}

export interface ScriptPlace {
  /** Where a runspace that has run nothing yet has to go first. */
  directory: string | undefined;
  /** In characters; tables are laid out for it. */
  width: number;
}

/** Shows what the command puts out as a PowerShell window does: as lines. The one object behind them is the report. */
export function reportingScript(command: string, { directory, width }: ScriptPlace): string {
  const goBack = directory
    ? `if ($null -eq $global:__korvash_ok) {
    $global:__korvash_ok = $true
    Set-Location -LiteralPath ${quotePowerShellString(directory)} -ErrorAction Stop
  }`
    : '';
  // "Out-Host" writes to the window of a runspace, and this one has none.
  return `function global:Out-Host {
  begin {
    $lines = { Out-String -Stream -Width ${width} | Write-Host }.GetSteppablePipeline()
    $lines.Begin($true)
  }
  process { $lines.Process($_) }
  end { $lines.End() }
}
try {
  ${goBack}
  $global:__korvash_ok = $true
  $global:LASTEXITCODE = 0
  $__korvash_text = ${quotePowerShellString(command)}
  try { [void][ScriptBlock]::Create($__korvash_text) } catch { throw $_.Exception.InnerException }
  . ([ScriptBlock]::Create("$__korvash_text\`n\`n\`$global:__korvash_ok = \`$?")) | Out-String -Stream -Width ${width}
} finally {
  [pscustomobject]@{ Directory = $PWD.Path; ExitCode = if ($global:__korvash_ok) { 0 } else { $global:LASTEXITCODE } }
}`;
}

export function readReport(object: XmlElement): RunspaceReport {
  const read = (name: string) => objectText(findProperty(object, name) ?? object);
  return { directory: read('Directory'), exitCode: Number(read('ExitCode')) };
}
