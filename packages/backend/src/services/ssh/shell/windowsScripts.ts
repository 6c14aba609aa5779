import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { quotePowerShellString } from '../../../util/text/quotePowerShellString.ts';
import {
  encodePowerShellCommand,
  WINDOWS_POWERSHELL_COMMAND_OUTPUT_FILE_PREFIX,
  WINDOWS_POWERSHELL_COMMAND_REQUEST_FILE_PREFIX,
  WINDOWS_POWERSHELL_SIDECAR_RETENTION_MS,
} from '../../terminal/windows/windowsPowerShellTracking.ts';

/** Runs a script in a PowerShell beside the tab's own. */
export function buildPowerShellCommand(...statements: string[]): string {
  const encoded = encodePowerShellCommand(statements.join('; '));
  return `powershell.exe -NoLogo -NoProfile -NonInteractive -EncodedCommand ${encoded}`;
}

const USE_UTF8 = [
  '$utf8 = New-Object System.Text.UTF8Encoding $false',
  '[Console]::OutputEncoding = $utf8',
  '$OutputEncoding = $utf8',
];

/** Past the console, which would wrap and convert the text. */
const PRINT_TEXT = [
  '$bytes = $utf8.GetBytes($text)',
  '[Console]::OpenStandardOutput().Write($bytes, 0, $bytes.Length)',
];

const DESCRIBE_SYSTEM = [
  '$os = Get-CimInstance Win32_OperatingSystem',
  "$arch = if ([Environment]::Is64BitOperatingSystem) { 'x64' } else { 'x86' }",
];

/** Prints the machine's version, name and architecture as JSON. */
export const SYSTEM_INFO_COMMAND = buildPowerShellCommand(
  ...USE_UTF8,
  ...DESCRIBE_SYSTEM,
  '$text = @{ Version = $os.Version; CSName = $os.CSName; Arch = $arch } | ConvertTo-Json -Compress',
  ...PRINT_TEXT,
);

/** Printed where only signed scripts have the whole language. */
export const CONSTRAINED_SIGN = 'korvash:constrained';

/** The same with the user's temporary directory. Its exit code shows whether the login shell hands on those of programs. */
export const BOOTSTRAP_INFO_COMMAND = buildPowerShellCommand(
  `if ($ExecutionContext.SessionState.LanguageMode -ne 'FullLanguage') { '${CONSTRAINED_SIGN}'; exit 3 }`,
  ...USE_UTF8,
  ...DESCRIBE_SYSTEM,
  '$text = @{ Version = $os.Version; CSName = $os.CSName; Arch = $arch; ' +
    'TempPath = [IO.Path]::GetTempPath() } | ConvertTo-Json -Compress',
  ...PRINT_TEXT,
  'exit 3',
);

function quotedPath(path: string): string {
  return quotePowerShellString(path.replaceAll('/', '\\'));
}

/** Removes the files of tabs that did not end in order. */
export function buildSweepCommand(directory: string): string {
  const days = Math.floor(WINDOWS_POWERSHELL_SIDECAR_RETENTION_MS / DAY_MS);
  const isTrackingFile = [
    "$_.Name -like 'korvash-prompt-*.log'",
    `$_.Name -like '${WINDOWS_POWERSHELL_COMMAND_REQUEST_FILE_PREFIX}*.b64'`,
    `$_.Name -like '${WINDOWS_POWERSHELL_COMMAND_OUTPUT_FILE_PREFIX}*.txt'`,
  ].join(' -or ');
  return buildPowerShellCommand(
    `$directory = ${quotedPath(directory)}`,
    `$limit = [DateTime]::UtcNow.AddDays(-${days})`,
    'if (Test-Path -LiteralPath $directory) { Get-ChildItem -LiteralPath $directory -File | ' +
      `Where-Object { (${isTrackingFile}) -and $_.LastWriteTimeUtc -lt $limit } | ` +
      'Remove-Item -Force -ErrorAction SilentlyContinue }',
  );
}

/** Makes the file empty, and its directory where it is missing. */
export function buildResetCommand(path: string): string {
  return buildPowerShellCommand(
    ...USE_UTF8,
    `$path = ${quotedPath(path)}`,
    '[void][IO.Directory]::CreateDirectory([IO.Path]::GetDirectoryName($path))',
    "[IO.File]::WriteAllText($path, '', $utf8)",
  );
}

/** Prints the file's last line and how many milliseconds ago it was written, by the remote clock, as JSON. */
export function buildReadMarkerCommand(path: string): string {
  return buildPowerShellCommand(
    ...USE_UTF8,
    `$path = ${quotedPath(path)}`,
    'if (-not (Test-Path -LiteralPath $path)) { exit }',
    '$line = Get-Content -LiteralPath $path -Tail 1 -Encoding UTF8',
    'if (-not $line) { exit }',
    '$age = [DateTime]::UtcNow - (Get-Item -LiteralPath $path).LastWriteTimeUtc',
    '$text = @{ line = "$line"; ageMs = [long]$age.TotalMilliseconds } | ConvertTo-Json -Compress',
    ...PRINT_TEXT,
  );
}

/** Prints the file, or nothing when it does not exist. */
export function buildReadFileCommand(path: string): string {
  return buildPowerShellCommand(
    ...USE_UTF8,
    `$path = ${quotedPath(path)}`,
    'if (-not (Test-Path -LiteralPath $path)) { exit }',
    '$text = [IO.File]::ReadAllText($path, $utf8)',
    ...PRINT_TEXT,
  );
}
