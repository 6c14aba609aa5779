import { spawn } from 'node:child_process';
import { once } from 'node:events';

/** Runs a program in this terminal to its end, which Ctrl-C and a request to stop bring about in the program itself. */
export async function runToEnd(command, args, env = process.env) {
  const child = spawn(command, args, { stdio: 'inherit', env });
  // Ctrl-C reaches the child by itself; this process only waits for its end.
  let wasInterrupted = false;
  const interrupt = (signal) => {
    wasInterrupted = true;
    if (signal === 'SIGTERM') child.kill();
  };
  process.on('SIGINT', interrupt).on('SIGTERM', interrupt);
  const [code] = await once(child, 'exit');
  process.off('SIGINT', interrupt).off('SIGTERM', interrupt);
  if (code !== 0) process.exitCode = code ?? 1;
  return { wasInterrupted };
}
