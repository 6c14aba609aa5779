import type { MonitorProcessInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../util/present.ts';
import { asNumber, roundToTenth } from './looseValues.ts';

/** How many processes a sample holds; the machine itself cuts its list. */
export const MAX_TOP_PROCESSES = 16;

/** By these words in a command line the sampler knows itself. On a Mac "comm" is the beginning of the program's path. */
const COLUMNS = 'pid=,user=,state=,%cpu=,rss=,ucomm=,args=';

/** The busiest processes; `sorting` is the option by which the machine's `ps` puts them first. */
export function buildProcessCommand(sorting: string): string {
  return `ps -Ao ${COLUMNS} ${sorting} | grep -vF '${COLUMNS}' | sed -n '1,${MAX_TOP_PROCESSES}p'`;
}

/**
 * The same lines where `ps` is that of BusyBox, which knows no processor shares: `top` there tells them in whole percent of
 * all processors, and the kernel the rest.
 */
export const BUSYBOX_PROCESS_COMMAND = [
  'processors=$(grep -c "^cpu[0-9]" /proc/stat)',
  `top -bn1 | grep -vF 'top -bn1' | sed -n 's/^ *\\([0-9]\\{1,\\}\\)  *[0-9]\\{1,\\}  *\\([^ ]\\{1,\\}\\)  *\\([^ ]\\)[^%]*%\\(  *[0-9]\\{1,\\}\\)\\{0,1\\}  *\\([0-9]\\{1,\\}\\)[.0-9]*% /\\1 \\2 \\3 \\5 /p' | ` +
    `sed -n '1,${MAX_TOP_PROCESSES}p' | while read -r pid user state share command`,
  'do read -r name < "/proc/$pid/comm" || continue',
  'rss=0',
  'while read -r key value unit; do [ "$key" != VmRSS: ] || rss=$value; done < "/proc/$pid/status"',
  // A name that differs from the program's file stands in braces before the command line.
  `command=\${command#"{$name} "}`,
  'printf "%s %s %s %s %s %-15s %s\\n" "$pid" "$user" "$state" $((share * processors)) "$rss" "$name" "$command"',
  'done',
].join('; ');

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
