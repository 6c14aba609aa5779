import { quotePowerShellString } from '../../../util/text/quotePowerShellString.ts';
import { POWERSHELL_HOOKS } from '../shell/hookScripts.ts';
import { KORVASH_READY_MARKER } from '../shell/shellIntegrationMarkers.ts';
import {
  encodePowerShellCommand,
  WINDOWS_PROMPT_MARKER_PREFIX,
  type WindowsCommandTrackingMode,
} from './windowsPowerShellTracking.ts';

/*
 * The start script travels on a command line: cmd.exe takes 8191 characters, and encoding multiplies the script's
 * length by 2.7. That is why it is terse.
 *
 * A command of the agent runs in the scope of a function and may set any variable there, so what is read after it
 * has a name that no command uses.
 */

interface StartScriptOptions {
  commandTrackingMode: WindowsCommandTrackingMode;
  readyMarker?: string;
  promptMarkerPath?: string;
  commandRequestPath?: string;
  commandOutputPath?: string;
}

/** The script that a PowerShell tab starts with, for the "-EncodedCommand" switch. */
export function buildWindowsPowerShellEncodedCommand(options: StartScriptOptions): string {
  return encodePowerShellCommand(buildWindowsPowerShellStartScript(options));
}

export function buildWindowsPowerShellStartScript({
  commandTrackingMode,
  readyMarker = KORVASH_READY_MARKER,
  promptMarkerPath,
  commandRequestPath,
  commandOutputPath,
}: StartScriptOptions): string {
  const usesFiles = commandTrackingMode === 'windows-powershell-sidecar' && promptMarkerPath;
  const hooks = usesFiles
    ? join(REMEMBER_LAST_ERROR, ...sidecarPrompt(promptMarkerPath, commandRequestPath, commandOutputPath), '')
    : POWERSHELL_HOOKS;
  // On Unix, Clear-Host looks for a program.
  return `${hooks}${join('[Console]::Clear()', quotePowerShellString(readyMarker))}`;
}

function join(...statements: string[]): string {
  return statements.join(';');
}

const REMEMBER_LAST_ERROR = join(
  '$global:__korvash_last_error_count=$Error.Count',
  '$global:__korvash_last_error_ref=$Error[0]',
);

/**
 * Sets $ec from the success status $ok of the last command. Programs whose error output is redirected leave error
 * records and an unset status even when they succeed; for these the program's own exit code counts.
 */
const RESOLVE_EXIT_CODE = join(
  '$e=$Error[0]',
  '$new=$e -and ($Error.Count -ne $__korvash_last_error_count -or $e -ne $__korvash_last_error_ref)',
  "$own=$new -and $e.FullyQualifiedErrorId -like 'NativeCommandError*'",
  '$n=$LASTEXITCODE',
  '$ec=if($ok){0}elseif($new -and !$own){1}elseif($n -is [int] -and ($own -or $n)){$n}else{1}',
  REMEMBER_LAST_ERROR,
);

const ENCODE_DIRECTORIES =
  '$c,$h=$PWD.Path,$HOME|ForEach-Object {[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($_))}';

const PROMPT_TEXT = '"PS $($PWD.Path)> "';

function sidecarPrompt(markerPath: string, requestPath = '', outputPath = ''): string[] {
  const takesRequests = requestPath && outputPath;
  return [
    `$global:__korvash_marker_path=${quotePowerShellString(markerPath)}`,
    `$global:__korvash_request_path=${quotePowerShellString(requestPath)}`,
    `$global:__korvash_output_path=${quotePowerShellString(outputPath)}`,
    '$global:__korvash_prompt_seq=0',
    '[void][IO.Directory]::CreateDirectory([IO.Path]::GetDirectoryName($__korvash_marker_path))',
    "foreach($p in $__korvash_marker_path,$__korvash_request_path,$__korvash_output_path){if($p){[IO.File]::WriteAllText($p,'')}}",
    ...(takesRequests ? [RUN_REQUEST] : []),
    // The status of the last command is gone with the first statement that runs.
    `function global:prompt{${join(
      '$ok=$?',
      ...(takesRequests ? [TAKE_REQUEST] : []),
      RESOLVE_EXIT_CODE,
      '$global:__korvash_prompt_seq++',
      ENCODE_DIRECTORIES,
      `[IO.File]::WriteAllText($__korvash_marker_path,"${WINDOWS_PROMPT_MARKER_PREFIX}seq=$__korvash_prompt_seq;ec=$ec;cwd_b64=$c;home_b64=$h\`r\`n")`,
      PROMPT_TEXT,
    )}}`,
  ];
}

/** The request is emptied first, so that it runs once whatever becomes of it. */
const TAKE_REQUEST = `if($r=[IO.File]::ReadAllText($__korvash_request_path)){${join(
  "[IO.File]::WriteAllText($__korvash_request_path,'')",
  "[IO.File]::WriteAllText($__korvash_output_path,'')",
  '__korvash_run $r',
  '$ok=$__korvash_ok',
)}}`;

/**
 * Whether every stage of the pipeline $t is a program of its own and the text means the same to cmd.exe. Old builds
 * lose the output of such a pipeline inside the prompt function, so cmd.exe runs it.
 */
const IS_NATIVE_PIPELINE =
  "$t -match '\\|' -and $t -notmatch '[$;{}()''`%^\\r\\n]|\\|\\s*\\||\\b[a-z]+-[a-z]+\\b' -and " +
  "!($t.Split('|')|Where-Object {(Get-Command ($_.Trim() -split '\\s')[0] -ErrorAction Ignore).CommandType -ne 'Application'})";

/** The path of the batch file goes through a variable, as cmd.exe would take a blank in it for its end. */
const RUN_IN_CMD = join(
  "$env:KORVASH_BATCH=$__korvash_output_path+'.cmd'",
  '[IO.File]::WriteAllText($env:KORVASH_BATCH,"@echo off`r`n$t`r`n")',
  `cmd.exe /q /d /s /c '""%KORVASH_BATCH%""' *>$__kc`,
  '$global:__korvash_ok=$LASTEXITCODE -eq 0',
  '[IO.File]::Delete($env:KORVASH_BATCH)',
);

/** The loop takes a stray "break" of the command, which would otherwise end the prompt function. */
const RUN_IN_SHELL = 'do{. ([ScriptBlock]::Create("$t`n`$global:__korvash_ok=`$?")) *>$__kc}while($false)';

const RUN_REQUEST = `function global:__korvash_run($t){${join(
  '$global:__korvash_ok=$true',
  "$__kc=$__korvash_output_path+'.capture'",
  "$__ke=''",
  "$ProgressPreference='SilentlyContinue'",
  `try{${join(
    '[IO.File]::Delete($__kc)',
    '$t=[Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($t))',
    `if(${IS_NATIVE_PIPELINE}){${RUN_IN_CMD}}else{${RUN_IN_SHELL}}`,
  )}}catch{${join('$global:__korvash_ok=$false', '$__ke=$_|Out-String')}}finally{${join(
    'if([IO.File]::Exists($__kc)){$__ke=[IO.File]::ReadAllText($__kc)+$__ke',
    '[IO.File]::Delete($__kc)}',
    '[IO.File]::WriteAllText($__korvash_output_path,$__ke)',
  )}}`,
)}}`;
