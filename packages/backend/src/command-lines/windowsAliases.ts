/** What PowerShell runs by several names, which the older shell knows in part. */
const SAME_COMMANDS = [
  'add-content ac',
  'clear-content clc',
  'copy-item copy cp cpi',
  'get-childitem dir gci ls',
  'get-content cat gc type',
  'get-process gps ps',
  'get-service gsv',
  'invoke-command icm',
  'invoke-expression iex',
  'invoke-restmethod irm',
  'invoke-webrequest curl iwr wget',
  'move-item mi move mv',
  'new-item ni',
  'remove-item del erase rd ri rm rmdir',
  'remove-itemproperty rp',
  'rename-item ren rni',
  'set-content sc',
  'set-item si',
  'set-itemproperty sp',
  'start-process saps start',
  'start-service sasv',
  'stop-process kill spps',
  'stop-service spsv',
];

/** All names of the command, in small letters. */
export function windowsNames(name: string): readonly string[] {
  return SAME_COMMANDS.map((names) => names.split(' ')).find((names) => names.includes(name)) ?? [name];
}
