import type { ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { spawn } from 'cross-spawn';
import { childEnvironment } from './childEnvironment.ts';
import { endFamily, OWN_FAMILY } from './processFamily.ts';

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const MAX_REPORTED_CHARS = 2000;
/** A shorter value is a switch such as "1", and masking it would garble the message. */
const MIN_SECRET_CHARS = 6;

/** No signal for this process reaches them, and their time limit ends with it. */
const running = new Set<ChildProcess>();
process.once('exit', () => {
  for (const child of running) endFamily(child, 'SIGKILL');
});

export interface RunProgramOptions {
  timeLimitMs: number;
  signal?: AbortSignal;
  /** Variables laid over the environment of this process; no failure repeats their values. */
  secrets?: Record<string, string>;
}

/**
 * Runs a program of the search path and answers what it printed. No shell reads the arguments, except that
 * Windows starts command scripts only through one; cross-spawn quotes them for it.
 */
export async function runProgram(
  program: string,
  args: readonly string[],
  { timeLimitMs, signal, secrets = {} }: RunProgramOptions,
): Promise<string> {
  signal?.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const child = spawn(program, args, {
    env: { ...childEnvironment(), ...secrets },
    stdio: ['ignore', 'pipe', 'pipe'],
    ...OWN_FAMILY,
  });
  running.add(child);

  /** Does not wait for the end: a process that has left the family may hold its output open. */
  function stop(reason: string): void {
    endFamily(child, 'SIGKILL');
    child.stdout.destroy();
    child.stderr.destroy();
    reject(new Error(`${program} was stopped: ${reason}.`));
  }

  function collect(stream: Readable): () => string {
    const chunks: Buffer[] = [];
    let bytes = 0;
    stream.on('data', (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > MAX_OUTPUT_BYTES) stop(`it printed more than ${MAX_OUTPUT_BYTES} bytes`);
      else chunks.push(chunk);
    });
    return () => Buffer.concat(chunks).toString();
  }

  const stdout = collect(child.stdout);
  const stderr = collect(child.stderr);
  const timer = setTimeout(() => stop(`it did not end within ${timeLimitMs} ms`), timeLimitMs);
  const giveUp = () => stop('nobody waits for it any more');
  signal?.addEventListener('abort', giveUp);
  child.on('error', (error) => reject(new Error(`${program} could not be started: ${error.message}`)));
  child.on('close', (code, endedBy) => {
    if (code === 0) return resolve(stdout());
    const complaint = maskValues(stderr(), secrets).trim().slice(0, MAX_REPORTED_CHARS);
    reject(new Error(`${program} failed (exit ${code ?? endedBy})${complaint ? `: ${complaint}` : '.'}`));
  });
  return promise.finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', giveUp);
    running.delete(child);
  });
}

function maskValues(text: string, secrets: Record<string, string>): string {
  return Object.values(secrets)
    .filter((value) => value.length >= MIN_SECRET_CHARS)
    .reduce((masked, value) => masked.replaceAll(value, '[REDACTED]'), text);
}
