/** Lists the process and parent ids of a machine. */
export const LIST_PROCESSES = 'ps -A -o pid=,ppid=';

/** Whether any of the shells has a process of its own; undefined when the listing does not show the shells. */
export function findJobs(listing: string, shellPids: readonly number[]): boolean | undefined {
  const processes = parseProcesses(listing);
  if (!processes.some(({ pid }) => shellPids.includes(pid))) return undefined;
  return processes.some(({ parentPid }) => shellPids.includes(parentPid));
}

/**
 * The same for the shells of an SSH connection. `listing` follows a line with the ids of the server's process for this
 * connection, whose children the shells are, and of the shell that has made the listing.
 */
export function findConnectionJobs(listing: string): boolean | undefined {
  const [first = '', ...rest] = listing.split('\n');
  const [connectionPid, ownPid] = first.trim().split(/\s+/).map(Number);
  const processes = parseProcesses(rest.join('\n'));
  const shells = processes.filter(({ pid, parentPid }) => parentPid === connectionPid && pid !== ownPid);
  return findJobs(
    rest.join('\n'),
    shells.map(({ pid }) => pid),
  );
}

function parseProcesses(listing: string): { pid: number; parentPid: number }[] {
  return Array.from(listing.matchAll(/^\s*(\d+)\s+(\d+)\s*$/gm), ([, pid, parentPid]) => ({
    pid: Number(pid),
    parentPid: Number(parentPid),
  }));
}
