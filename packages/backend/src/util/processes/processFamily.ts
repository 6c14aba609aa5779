import { type ChildProcess, execFile } from 'node:child_process';

const IS_WINDOWS = process.platform === 'win32';

/** The options with which a program must be started for `endFamily` to reach what it starts in turn. */
export const OWN_FAMILY = { detached: !IS_WINDOWS, windowsHide: true } as const;

/** Signals a program and all that it has started; what we start is often only a launcher. */
export function endFamily({ pid, exitCode }: ChildProcess, signal: NodeJS.Signals): void {
  if (pid === undefined) return;
  if (IS_WINDOWS) {
    // The id of a process that has ended may be another's by now.
    if (exitCode === null) execFile('taskkill', ['/pid', String(pid), '/t', '/f'], () => {});
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // Nobody of its group is left.
  }
}
