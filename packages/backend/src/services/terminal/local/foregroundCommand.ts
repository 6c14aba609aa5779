import { readFileSync } from 'node:fs';

/** The foreground process group, among the fields that follow a process's name. */
const TERMINAL_GROUP_FIELD = 5;

/** The process that has the keys of the shell's terminal; nothing where the system does not tell it by files. */
export function foregroundPid(shellPid: number): number | undefined {
  try {
    const status = readFileSync(`/proc/${shellPid}/stat`, 'utf8');
    return Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[TERMINAL_GROUP_FIELD]);
  } catch {
    return undefined;
  }
}

/** Its command line, word by word. */
export function foregroundCommand(shellPid: number): string[] | undefined {
  try {
    const commandLine = readFileSync(`/proc/${foregroundPid(shellPid)}/cmdline`, 'utf8');
    return commandLine ? commandLine.replace(/\0+$/, '').split('\0') : undefined;
  } catch {
    return undefined;
  }
}
