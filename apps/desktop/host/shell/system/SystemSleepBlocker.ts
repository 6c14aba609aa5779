import { type ChildProcess, spawn } from 'node:child_process';
import { childEnvironment } from '@tovrel/backend/util/processes/childEnvironment.ts';
import type { PowerSaveBlocker } from '../DesktopShell.ts';

/** 2147483649 is ES_CONTINUOUS with ES_SYSTEM_REQUIRED. */
const STAY_AWAKE_SCRIPT = `(Add-Type -PassThru -Name Power -Namespace Tovrel -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);')::SetThreadExecutionState(2147483649); [Console]::In.ReadToEnd()`;

/** Each keeps the machine awake until its input ends, as it also does when the host is killed. */
function blockerCommand(reason: string): [string, ...string[]] {
  if (process.platform === 'darwin') return ['caffeinate', '-i', 'cat'];
  if (process.platform === 'win32') return ['powershell.exe', '-NoProfile', '-Command', STAY_AWAKE_SCRIPT];
  return ['systemd-inhibit', '--what=sleep', '--who=Tovrel', `--why=${reason}`, 'cat'];
}

/** Blocks sleep by the system's own tool, one process a blocker. */
export class SystemSleepBlocker implements PowerSaveBlocker {
  readonly #running = new Map<number, ChildProcess>();

  start(kind: string): number {
    const [program, ...args] = blockerCommand(kind);
    const child = spawn(program, args, {
      env: childEnvironment(),
      stdio: ['pipe', 'ignore', 'ignore'],
      windowsHide: true,
    });
    // A program that does not start has no process id, which is told below.
    child.on('error', () => {});
    const { pid } = child;
    if (pid === undefined) throw new Error(`${program} is not installed.`);
    this.#running.set(pid, child);
    child.once('exit', () => this.#running.delete(pid));
    return pid;
  }

  isStarted(id: number): boolean {
    return this.#running.has(id);
  }

  stop(id: number): void {
    this.#running.get(id)?.stdin?.destroy();
    this.#running.delete(id);
  }
}
