import { spawn } from 'node:child_process';
import { endFamily, OWN_FAMILY } from '../../../util/processes/processFamily.ts';
import { utf8Locale } from '../../../util/processes/utf8Locale.ts';
import type { ExecOnSessionResult } from '../TerminalBackend.ts';
import { localEnvironment } from './localEnvironment.ts';

/** Room for the process list of a machine with tens of thousands of processes. */
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

const IS_WINDOWS = process.platform === 'win32';

/**
 * Runs a command line on this machine beside any terminal. It fails when the command cannot be run, outlives the
 * limit or prints too much; without `stdin` also when it ends with another exit code than 0.
 */
export async function runLocalCommand(
  command: string,
  timeoutMs: number,
  stdin?: string,
): Promise<ExecOnSessionResult> {
  const environment = localEnvironment();
  if (!IS_WINDOWS) environment.LC_ALL = environment.LANG = await utf8Locale();
  const [program, args] = invocation(command);

  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env: environment, ...OWN_FAMILY });
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    let outputBytes = 0;

    const giveUp = (reason: Error) => {
      clearTimeout(timer);
      endFamily(child, 'SIGKILL');
      child.stdout?.destroy();
      child.stderr?.destroy();
      reject(reason);
    };
    const timer = setTimeout(() => giveUp(new Error(`exec timeout after ${timeoutMs}ms`)), timeoutMs);

    child.on('error', giveUp);
    // Without free file descriptors there are no streams, and the error is on its way.
    if (!child.stdout) return;

    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream].on('data', (chunk: Buffer) => {
        output[stream].push(chunk);
        outputBytes += chunk.length;
        if (outputBytes > MAX_OUTPUT_BYTES)
          giveUp(new Error(`The command printed over ${MAX_OUTPUT_BYTES} bytes.`));
      });
    }
    child.on('close', (exitCode) => {
      clearTimeout(timer);
      if (stdin === undefined && exitCode !== 0)
        reject(new Error(`The command ended with exit code ${exitCode}.`));
      else resolve({ stdout: text(output.stdout), stderr: text(output.stderr) });
    });
    child.stdin.on('error', (error) => {
      // A command that was given no input may have ended before its empty input is closed.
      if (stdin !== undefined) giveUp(error);
    });
    child.stdin.end(stdin);
  });
}

function invocation(command: string): [program: string, args: string[]] {
  return IS_WINDOWS
    ? ['powershell.exe', ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', command]]
    : ['/bin/sh', ['-c', command]];
}

function text(chunks: Buffer[]): string {
  return Buffer.concat(chunks).toString('utf8');
}
