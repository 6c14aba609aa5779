/*
 * Assembles the PowerShell script that samples a Windows machine, as groups of statements joined
 * with semicolons when the module loads. The order of the groups matters, since later ones read
 * variables and functions of earlier ones: $os serves memory and the answer, $processNames serves
 * the sockets, and share serves volumes, cards and the answer. The last group packs the collected
 * variables into $payload and writes it as JSON, whose short keys are those collectWindowsSnapshot
 * reads.
 */
import { NVIDIA_QUERY_ARGUMENTS } from '../gpus/nvidiaGpus.ts';
import { MAX_TOP_PROCESSES } from '../processList.ts';

/*
 * PowerShell reads the script from its standard input in the console's code page, line by line: it is one line of
 * ASCII. A class, command or property that the machine lacks leaves its part empty, for which every expression that
 * may fail is a statement of its own. PowerShell does not tell names apart by their case, and the helpers of one step
 * live on in the next, so no step uses a name again.
 */

const SETTINGS = [
  "$ErrorActionPreference='SilentlyContinue'",
  '$utf8=New-Object System.Text.UTF8Encoding $false',
  '[Console]::OutputEncoding=$utf8',
  '$OutputEncoding=$utf8',
];

/** A number or null; the first number among properties; what a counter's name tells of card and engine. */
const FUNCTIONS = [
  'function nd($v){' +
    "$t=([string]$v).Trim();if($t -eq '' -or $t -eq 'N/A' -or $t -match '^\\[.*\\]$'){return $null};$d=0.0;" +
    '$isNumber=[double]::TryParse($t,[Globalization.NumberStyles]::Float,' +
    '[Globalization.CultureInfo]::InvariantCulture,[ref]$d);if($isNumber){return $d};return $null}',
  'function gn($o,$names){' +
    'foreach($name in $names){$v=nd ($o.$name);if($null -ne $v){return $v}};return $null}',
  "function gk($n){if($n -match 'phys_(\\d+)'){return 'phys:'+$Matches[1]};" +
    "if($n -match 'luid_0x[0-9a-f]+_0x[0-9a-f]+'){return $Matches[0]};return $null}",
  "function gpi($n){if($n -match 'phys_(\\d+)'){return [int]$Matches[1]};return $null}",
  "function gek($n){if($n -match 'eng_(\\d+)'){return 'eng:'+$Matches[1]};" +
    "if($n -match 'engtype_(\\w+)'){return 'type:'+$Matches[1]};return $n}",
  'function mib($bytes){if($bytes -gt 0){return [math]::Round($bytes/1mb,1)};return 0}',
  'function share($part,$whole){if($whole -gt 0){return [math]::Round($part/$whole*100,1)};return $null}',
];

/**
 * The processor class has a row for each core, named by its number, and one named _Total. The
 * cores are sorted by that number as an integer, because as text 10 would come before 2, and @()
 * keeps the result an array even when there is only one core.
 */
const SYSTEM_AND_PROCESSORS = [
  '$os=gcim Win32_OperatingSystem|select -First 1',
  '$processors=@(gcim Win32_PerfFormattedData_PerfOS_Processor)',
  "$allProcessors=$processors|?{$_.Name -eq '_Total'}|select -First 1",
  "$cores=@($processors|?{$_.Name -match '^\\d+$'}|sort {[int]$_.Name}|%{[double]$_.PercentProcessorTime})",
  "$arch=if([Environment]::Is64BitOperatingSystem){'x64'}else{'x86'}",
  '$uptime=[int64]((Get-Date)-$os.LastBootUpTime).TotalSeconds',
];

/** Tables are keyed by whole numbers of one width: others of the same value are other keys. */
const PROCESSES = [
  '$running=@(ps)',
  '$processNames=@{}',
  '$running|%{$processNames[[int]$_.Id]=$_.ProcessName}',
  '$shares=@{}',
  'gcim Win32_PerfFormattedData_PerfProc_Process|' +
    "?{$_.IDProcess -gt 0 -and $_.Name -ne '_Total' -and $_.Name -ne 'Idle'}|" +
    '%{$shares[[int]$_.IDProcess]=[double]$_.PercentProcessorTime}',
  '$busiest=@($running|' +
    '%{[pscustomobject]@{i=$_.Id;n=$_.ProcessName;c=$shares[[int]$_.Id];m=[int64]$_.WorkingSet64}}|' +
    `sort {if($null -eq $_.c){-1}else{$_.c}} -Descending|select -First ${MAX_TOP_PROCESSES})`,
];

/**
 * The formatted counter class already gives bytes per second, so no earlier sample is needed to
 * work out a rate. Of the volumes only local fixed disks with a capacity remain: 1000 bytes with
 * 400 free give 600 used and a share of 60. A volume without a drive letter goes by its name, else
 * by its device ID. The middle dot of the label is made from its character code, which keeps the
 * script ASCII.
 */
const NETWORK_AND_VOLUMES = [
  '$interfaces=@(gcim Win32_PerfFormattedData_Tcpip_NetworkInterface|' +
    "?{$_.Name -and $_.Name -notmatch 'Loopback|isatap|Teredo'}|" +
    '%{[pscustomobject]@{i=$_.Name;r=[int64]$_.BytesReceivedPersec;t=[int64]$_.BytesSentPersec}})',
  "$dot=' '+[char]0xB7+' '",
  '$volumes=@(gcim Win32_Volume|?{$_.DriveType -eq 3 -and $_.Capacity -gt 0}|%{' +
    '$size=[int64]$_.Capacity;$free=[int64]$_.FreeSpace;$used=$size-$free;' +
    "$mount=if($_.DriveLetter){$_.DriveLetter+'\\'}elseif($_.Name){$_.Name}else{$_.DeviceID};" +
    '$volumeLabel=if($_.Label){[string]$_.FileSystem+$dot+$_.Label}' +
    'elseif($_.FileSystem){$_.FileSystem}else{$_.DeviceID};' +
    '[pscustomobject]@{f=$volumeLabel;m=$mount;t=$size;u=$used;a=$free;p=(share $used $size)}' +
    '}|sort u -Descending)',
];

/**
 * Each cmdlet is looked up first, so a machine without it just adds no sockets of that protocol.
 * The state is cast to a string because ConvertTo-Json would write an enum value as a number. A
 * UDP endpoint has neither state nor peer, so it gets LISTEN and nulls. Process names come from
 * the table filled in PROCESSES, and a process that is not in it leaves the name null.
 */
const SOCKETS = [
  '$sockets=@(' +
    "if(Get-Command Get-NetTCPConnection){Get-NetTCPConnection|%{[pscustomobject]@{p='tcp';s=[string]$_.State;" +
    'la=[string]$_.LocalAddress;lp=$_.LocalPort;ra=[string]$_.RemoteAddress;rp=$_.RemotePort;' +
    'i=$_.OwningProcess;n=$processNames[[int]$_.OwningProcess]}}};' +
    "if(Get-Command Get-NetUDPEndpoint){Get-NetUDPEndpoint|%{[pscustomobject]@{p='udp';s='LISTEN';" +
    'la=[string]$_.LocalAddress;lp=$_.LocalPort;ra=$null;rp=$null;' +
    'i=$_.OwningProcess;n=$processNames[[int]$_.OwningProcess]}}})',
];

/**
 * Windows reports these sizes in KiB. The cast binds before the multiplication, so the product is
 * a 64-bit number: 8388608 KiB become 8589934592 bytes, more than 32 bits can hold. Without $os
 * the casts turn null into 0, and a paging size of 0 makes $pagingFile null and not a record of
 * zeros.
 */
const MEMORY = [
  '$memory=[int64]$os.TotalVisibleMemorySize*1024',
  '$freeMemory=[int64]$os.FreePhysicalMemory*1024',
  '$paging=[int64]$os.SizeStoredInPagingFiles*1024',
  '$freePaging=[int64]$os.FreeSpaceInPagingFiles*1024',
  '$pagingFile=if($paging -gt 0){[ordered]@{t=$paging;u=$paging-$freePaging}}else{$null}',
];

/** From the vendor's tool, else from the counters of Windows, else the bare list of controllers. */
const GPUS = [
  "$controllers=@(gcim Win32_VideoController|?{$_.Name -and $_.Name -notmatch 'Microsoft Basic|Remote Display'})",
  '$gpus=@(if(Get-Command nvidia-smi){' +
    `nvidia-smi ${NVIDIA_QUERY_ARGUMENTS.map((argument) => `'${argument}'`).join(' ')} 2>$null|?{$_.Trim()}|%{` +
    "$fields=@($_.Split(',')|%{$_.Trim()});" +
    '$cardLoad=nd $fields[1];$cardUsed=nd $fields[2];$cardSize=nd $fields[3];' +
    'if($null -ne $cardLoad -and $null -ne $cardUsed -and $null -ne $cardSize){' +
    '[pscustomobject]@{n=$fields[0];u=$cardLoad;m=$cardUsed;t=$cardSize;p=(share $cardUsed $cardSize);' +
    'mu=(nd $fields[4]);tc=(nd $fields[5])}}}})',
  '$cards=@{}',
  'function card($n){$key=gk $n;if($null -eq $key){return $null};' +
    'if(-not $cards.ContainsKey($key)){$cards[$key]=@{i=(gpi $n);e=@{};m=$null;s=$null}};return $cards[$key]}',
  'if($gpus.Count -eq 0){' +
    'gcim Win32_PerfFormattedData_GPUPerformanceCounters_GPUEngine|%{$card=card $_.Name;' +
    "$load=gn $_ 'UtilizationPercentage';if($null -ne $card -and $null -ne $load){$engine=gek $_.Name;" +
    '$card.e[$engine]=[math]::Round([math]::Min(100,[double]$card.e[$engine]+$load),1)}};' +
    'gcim Win32_PerfFormattedData_GPUPerformanceCounters_GPUAdapterMemory|%{$card=card $_.Name;' +
    "if($null -ne $card){$dedicated=gn $_ 'DedicatedUsage';$shared=gn $_ 'SharedUsage';" +
    'if($null -ne $dedicated){$card.m=[math]::Round($dedicated/1mb,1)};' +
    'if($null -ne $shared){$card.s=[math]::Round($shared/1mb,1)}}};' +
    '$number=0;$gpus=@($cards.Values|sort {$_.i}|%{$number++;' +
    '$at=if($null -ne $_.i -and $_.i -lt $controllers.Count){$_.i}else{$number-1};$controller=$controllers[$at];' +
    "$title=if($controller){$controller.Name}else{'GPU '+$number};$total=mib $controller.AdapterRAM;" +
    '$top=($_.e.Values|measure -Maximum).Maximum;' +
    '$portion=if($null -ne $_.m){share $_.m $total}else{$null};' +
    '[pscustomobject]@{n=$title;u=[math]::Round([double]$top,1);m=[double]$_.m;t=$total;p=$portion;s=$_.s}})}',
  'if($gpus.Count -eq 0){$gpus=@($controllers|' +
    '%{[pscustomobject]@{n=$_.Name;u=0;m=0;t=(mib $_.AdapterRAM);p=$null}})}',
];

/**
 * Compressed JSON has no line breaks, so the reader can find the record as one line among others.
 * Depth 6 replaces the default of 2, beyond which nested objects would be flattened to text. The
 * UTF-8 bytes go straight to the output stream, past PowerShell's own formatting. Free memory
 * stands for both a and f, and 2048 free of 8192 give a share of 75; the cast to double turns a
 * share of null into 0.
 */
const ANSWER = [
  '$payload=[ordered]@{' +
    "s=[ordered]@{h=$os.CSName;o='Windows';r=$os.Version;a=$arch;sh='powershell.exe'};" +
    'c=[ordered]@{u=[double]$allProcessors.PercentProcessorTime;c=$cores;l=[Environment]::ProcessorCount};' +
    'm=[ordered]@{t=$memory;u=$memory-$freeMemory;a=$freeMemory;f=$freeMemory;' +
    'p=[double](share ($memory-$freeMemory) $memory);s=$pagingFile};' +
    'd=$volumes;g=$gpus;n=$interfaces;p=$busiest;k=$sockets;u=$uptime}',
  '$bytes=$utf8.GetBytes(($payload|ConvertTo-Json -Depth 6 -Compress))',
  '$output=[Console]::OpenStandardOutput()',
  '$output.Write($bytes,0,$bytes.Length)',
  '$output.Flush()',
];

/** Gathers one sample of a Windows machine and prints it as one record of short keys. */
export const WINDOWS_MONITOR_SCRIPT = [
  ...SETTINGS,
  ...FUNCTIONS,
  ...SYSTEM_AND_PROCESSORS,
  ...PROCESSES,
  ...NETWORK_AND_VOLUMES,
  ...SOCKETS,
  ...MEMORY,
  ...GPUS,
  ...ANSWER,
].join(';');
