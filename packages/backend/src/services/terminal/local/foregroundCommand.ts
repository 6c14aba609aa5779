import { readFileSync } from 'node:fs';

/** The foreground process group, among the fields that follow a process's name. */
const TERMINAL_GROUP_FIELD = 5;

/** The command line that has the keys of the shell's terminal; nothing where the system does not tell it by files. */
export function foregroundCommand(shellPid: number): string | undefined {
  try {
    const status = readFileSync(`/proc/${shellPid}/stat`, 'utf8');
    const group = status.slice(status.lastIndexOf(')') + 2).split(' ')[TERMINAL_GROUP_FIELD];
    return readFileSync(`/proc/${group}/cmdline`, 'utf8').replaceAll('\0', ' ').trim() || undefined;
  } catch {
    return undefined;
  }
}
