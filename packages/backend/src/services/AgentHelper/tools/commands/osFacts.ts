import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { isRawShellPreset } from '../../../ssh/connection/sshAlgorithms.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';

export const TARGET_CLASSES = ['network', 'linux', 'windows'] as const;

/** What kind of system a tab leads to; "network" means IOS and IOS-XE devices. */
export type TargetClass = (typeof TARGET_CLASSES)[number];

/** The commands that tell what a machine is. */
const FACT_TEMPLATES: Readonly<Record<TargetClass, readonly string[]>> = {
  linux: [
    'hostname',
    'uname -s -r',
    'cat /etc/os-release 2>/dev/null | head -5',
    'uptime',
    'ip -brief addr 2>/dev/null || ip addr 2>/dev/null | head -20',
  ],
  windows: [
    'hostname',
    '$PSVersionTable.PSVersion.ToString()',
    '[System.Environment]::OSVersion.VersionString',
    '(Get-CimInstance Win32_OperatingSystem).LastBootUpTime',
    '(Get-CimInstance Win32_ComputerSystem).TotalPhysicalMemory/1GB',
  ],
  network: [
    'show version | include Version',
    'show inventory | include NAME|DESCR|PID',
    'show ip interface brief',
    'show clock',
  ],
};

/** The class of a tab's machine; `defaultClass` counts where its system has not been detected. */
export function classifyTarget(
  terminalService: TerminalService,
  terminalId: string,
  defaultClass: TargetClass = 'linux',
): TargetClass {
  const config = terminalService.getTerminalConfig(terminalId);
  // Nobody asks these devices what they are, and the answer "unix" only means that they have a shell.
  if (config?.type === 'ssh' && isRawShellPreset(config.algorithmsPreset)) return defaultClass;
  const remoteOs = terminalService.getRemoteOs(terminalId);
  if (remoteOs === 'windows') return 'windows';
  return remoteOs === 'unix' ? 'linux' : defaultClass;
}

/** The fact commands of a class, as the tab's shell takes them. */
export function factCommandsFor(
  { id, type }: TerminalRecord,
  targetClass: TargetClass,
  terminalService: TerminalService,
): readonly string[] {
  const commands = FACT_TEMPLATES[targetClass];
  const config = terminalService.getTerminalConfig(id);
  // PowerShell Remoting runs the commands as they are; inside quotes it would fill in the variables itself.
  const isPowerShell = config?.type === 'winrm' && config.transport === 'psrp';
  const isCmdShell = targetClass === 'windows' && type.toLowerCase() === 'winrm' && !isPowerShell;
  return isCmdShell ? commands.map(wrapWindowsFactForCmdShell) : commands;
}

const POWERSHELL_COMMAND =
  /^[$[(]|^(Get|Set|New|Invoke|Measure|Select|Where|ForEach|Write|Read|Test|Convert|Out|Start|Stop)-|::/i;

/** Lets the Windows command shell run what is PowerShell. */
export function wrapWindowsFactForCmdShell(command: string): string {
  const trimmed = command.trim();
  if (!POWERSHELL_COMMAND.test(trimmed)) return trimmed;
  return `powershell -NoProfile -Command "${trimmed.replaceAll('"', '\\"')}"`;
}
