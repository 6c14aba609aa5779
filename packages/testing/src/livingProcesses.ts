import { execFileSync } from 'node:child_process';

export interface LivingProcess {
  pid: number;
  parent: number;
  group: number;
  commandLine: string;
}

/** The machine's processes, less those that only wait to be collected. */
export function livingProcesses(): LivingProcess[] {
  const table = execFileSync('ps', ['-eww', '-o', 'pid=,ppid=,pgid=,stat=,args='], {
    encoding: 'utf8',
    maxBuffer: Number.POSITIVE_INFINITY,
  });
  return [...table.matchAll(/^ *(\d+) +(\d+) +(\d+) [^Z]\S* +(.*)/gm)].map(
    ([, pid, parent, group, line]) => ({
      pid: Number(pid),
      parent: Number(parent),
      group: Number(group),
      commandLine: line!,
    }),
  );
}

/** The children of a process, their children and so on. */
export function descendantsOf(pid: number, all = livingProcesses()): LivingProcess[] {
  return all
    .filter(({ parent }) => parent === pid)
    .flatMap((child) => [child, ...descendantsOf(child.pid, all)]);
}

/** Whatever runs with the path in its environment or its command line, however far it has left its parents. */
export function processesNaming(path: string): string[] {
  const table = execFileSync('ps', ['axeww', '-o', 'pid=,args='], {
    encoding: 'utf8',
    maxBuffer: Number.POSITIVE_INFINITY,
  });
  return table.split('\n').filter((line) => line.includes(path));
}
