import { isShellName } from '../../util/processes/isShellName.ts';

/** From "PID (NAME) STATE PARENT GROUP SESSION TERMINAL FOREGROUND-GROUP ..." to what `ps` prints. */
const AS_LISTED = String.raw`s/^\([0-9]*\) (\(.*\)) \(.\) \([0-9]*\) \([0-9]*\) [0-9]* [0-9]* \5 .*/\1 \4 \3+ \2/
t
s/^\([0-9]*\) (\(.*\)) \(.\) \([0-9]*\) .*/\1 \4 \3 \2/`;

/**
 * Lists the process ids of a machine, with those of their parents, their states and their programs. The `ps` of small
 * systems does not tell what is in the foreground.
 */
export const LIST_PROCESSES = `if [ -r /proc/self/stat ];then cat /proc/[0-9]*/stat 2>/dev/null|sed '${AS_LISTED}'
else ps -A -o pid=,ppid=,stat=,comm=;fi`;

/**
 * How long a command may wait for a busy machine to tell who would read it. On a guess it might reach a program, or a shell
 * that runs its lines one by one.
 */
export const READER_LIMIT_MS = 30_000;

/** Programs that choose from a list by what is typed behind a prompt like a shell's. */
export const CHOOSER = /^(?:fzf|fzy|gum|peco|percol|sk)$/;

export const PROCESSES_UNLISTED = 'The machine did not list its processes in time.';

export interface ShellActivity {
  /** Whether the shell has processes of its own, such as stopped ones. */
  hasJobs: boolean;
  /** Whether the keys go to the shell itself; false also where the system does not tell. */
  hasKeys: boolean;
  /** The name of whoever has them. */
  reader?: string;
  /** The same where it is a shell, this one or another within it; none of a program such as after `exec ssh`. */
  shell?: string;
  /**
   * The first program on the way to the keys that is no shell, such as ssh, docker or su. Whoever reads behind it may be on
   * another machine, in a container or another user.
   */
  program?: string;
}

/** What the shells do together; undefined when the listing does not show them. */
export function findActivity(listing: string, shellPids: readonly number[]): ShellActivity | undefined {
  const processes = parseProcesses(listing);
  const shells = processes.filter(({ pid }) => shellPids.includes(pid));
  if (shells.length === 0) return undefined;
  const jobs = processes.filter(({ parentPid }) => shellPids.includes(parentPid));
  const foreground = findForeground(processes, shells);
  const reader = foreground.at(-1);
  const program = foreground.find(({ name }) => !isShellName(name));
  return {
    hasJobs: jobs.length > 0,
    hasKeys: reader !== undefined && shells.includes(reader),
    ...(reader && { reader: reader.name }),
    ...(reader && isShellName(reader.name) && { shell: reader.name }),
    ...(program && { program: program.name }),
  };
}

/** From the shells on inwards. They share the foreground with what they run to take its output, and leave the keys to that. */
function findForeground(processes: readonly Process[], shells: readonly Process[]): Process[] {
  const foreground: Process[] = [];
  for (let inner = shells; inner.length > 0; ) {
    foreground.push(...inner.filter(isInForeground).slice(0, 1));
    const parents = inner.map(({ pid }) => pid);
    inner = processes.filter((process) => parents.includes(process.parentPid) && isInForeground(process));
  }
  return foreground;
}

/**
 * The same for the shells of an SSH connection. `listing` follows a line with the ids of the server's process for this
 * connection, whose children the shells are, and of the shell that has made the listing.
 */
export function findConnectionActivity(listing: string): ShellActivity | undefined {
  const [first = '', ...rest] = listing.split('\n');
  const [connectionPid, ownPid] = first.trim().split(/\s+/).map(Number);
  const processes = parseProcesses(rest.join('\n'));
  const shells = processes.filter(({ pid, parentPid }) => parentPid === connectionPid && pid !== ownPid);
  return findActivity(
    rest.join('\n'),
    shells.map(({ pid }) => pid),
  );
}

interface Process {
  pid: number;
  parentPid: number;
  state: string;
  name: string;
}

function parseProcesses(listing: string): Process[] {
  const lines = listing.matchAll(/^ *(\d+) +(\d+) +(\S+) +(\S.*)$/gm);
  return Array.from(lines, ([, pid, parentPid, state = '', name = '']) => ({
    pid: Number(pid),
    parentPid: Number(parentPid),
    state,
    // Before the name of a login shell stands a dash.
    name: name.trim().replace(/^-/, ''),
  }));
}

function isInForeground({ state }: Process): boolean {
  return state.includes('+');
}
