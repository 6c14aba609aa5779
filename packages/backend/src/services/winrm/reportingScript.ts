import { quotePowerShellString } from '../../util/text/quotePowerShellString.ts';
import { findProperty, objectText } from './clixml.ts';
import type { XmlElement } from './xml.ts';

/** What a runspace tells of itself behind a command. */
export interface RunspaceReport {
  directory: string;
  /** What the prompt of a PowerShell tab would report. */
  exitCode: number;
}

export interface ScriptPlace {
  /** Where a runspace that has run nothing yet has to go first. */
  directory: string | undefined;
  /** In characters; tables are laid out for it. */
  width: number;
}

const CONSTRAINED =
  'On this host only signed scripts have the whole language of PowerShell ("constrained language"), so nobody could learn how ' +
  'a command ends. Nothing was run. The connection may still run lines of cmd.exe, with its other transports.';

/**
 * How the last statement went. A program sets a new exit code, also when that is the same number, and each line of its error
 * output counts as an error here.
 */
const EXIT_CODE = `& {
  Set-StrictMode -Off
  $last = $global:__korvash_last
  $isProgram = if ($Error[0] -ne $last.Error) { $Error[0].FullyQualifiedErrorId -like 'NativeCommandError*' }
    else { $LASTEXITCODE -and ![object]::ReferenceEquals($LASTEXITCODE, $last.Code) }
  if ($global:__korvash_ok) { 0 } elseif ($isProgram) { $LASTEXITCODE } else { 1 }
}`;

/** Shows what the command puts out as a PowerShell window does: as lines. The one object behind them is the report. */
export function reportingScript(command: string, { directory, width }: ScriptPlace): string {
  const goBack = directory
    ? `if ($null -eq $global:__korvash_ok) {
    $global:__korvash_ok = $true
    Set-Location -LiteralPath ${quotePowerShellString(directory)} -ErrorAction Stop
  }`
    : '';
  // "Out-Host" writes to the window of a runspace, and this one has none.
  return `if ($ExecutionContext.SessionState.LanguageMode -ne 'FullLanguage') { throw ${quotePowerShellString(CONSTRAINED)} }
function global:Out-Host {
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
  $global:__korvash_last = & { Set-StrictMode -Off; @{ Error = $Error[0]; Code = $LASTEXITCODE } }
  $__korvash_text = ${quotePowerShellString(command)}
  try { [void][ScriptBlock]::Create($__korvash_text) } catch { throw $_.Exception.InnerException }
  . ([ScriptBlock]::Create("$__korvash_text\`n\`n\`$global:__korvash_ok = \`$?")) | Out-String -Stream -Width ${width}
} finally {
  [pscustomobject]@{ Directory = $PWD.Path; ExitCode = ${EXIT_CODE} }
}`;
}

export function readReport(object: XmlElement): RunspaceReport {
  const read = (name: string) => objectText(findProperty(object, name) ?? object);
  return { directory: read('Directory'), exitCode: Number(read('ExitCode')) };
}
