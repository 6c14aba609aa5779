import type { MonitorProcessInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../util/present.ts';
import { asNumber, roundToTenth } from './looseValues.ts';

/** How many processes a sample holds, the busiest and the largest, half each; the machine itself cuts its list. */
export const MAX_TOP_PROCESSES = 16;

/**
 * Pid, user, state, processor share, memory, name and command line. A name may hold blanks. Linux prints it in a
 * column of 15 letters, macOS of 16, so that either padding follows it or, after a full column, mostly the program's path.
 */
const PROCESS_LINE =
  /^\s*(\d+)\s+(\S+)\s+(\S+)\s+([\d.]+)\s+(\d+)\s+(\S.{0,14}?(?=\s{2})|\S.{14,15}(?= \/)|\S+)(.*)$/;

export function parseUnixProcessOutput(text: string): MonitorProcessInfo[] {
  return text.split('\n').flatMap((line) => {
    const match = PROCESS_LINE.exec(line);
    if (!match) return [];
    const [, pid, user, state, share, memoryKiB, name = '', rest = ''] = match;
    const command = rest.trim() || name;
    const cpuPercent = asNumber(share);
    return present({
      pid: Number(pid),
      name,
      user,
      cpuPercent: cpuPercent && roundToTenth(cpuPercent),
      memoryBytes: Number(memoryKiB) * 1024,
      command,
      path: extractExecutablePath(command),
      state,
    });
  });
}

/** The program's file, when the command line begins with a whole path. */
function extractExecutablePath(command: string): string | undefined {
  return /^(?:\/|[a-z]:[\\/])\S*/i.exec(command)?.[0];
}
