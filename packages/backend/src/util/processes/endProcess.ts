import { spawn } from 'node:child_process';
import { releaseLocks } from '../lockUntilExit.ts';

/** Kills the process named by $1 unless it has ended within five seconds, which closes the pipe. */
const KILL_WHAT_HANGS = '(sleep 5; kill -KILL "$1") & read _; kill $!';

/**
 * Ends this process when all its work is done. Node.js waits for all threads first, also for one that waits for a network
 * drive that has gone. That is cut short; but where the system itself lets no such thread go, the process lingers, and is
 * not to be in the way of the next one.
 */
export function endProcess(exitCode: number): never {
  // Behind all other listeners, which write what is not stored yet and close the stores.
  process.once('exit', () => {
    releaseLocks();
    if (process.platform === 'win32') return;
    spawn('sh', ['-c', KILL_WHAT_HANGS, 'sh', String(process.pid)], {
      stdio: ['pipe', 'ignore', 'ignore'],
      detached: true,
    }).on('error', () => {});
  });
  process.exit(exitCode);
}
