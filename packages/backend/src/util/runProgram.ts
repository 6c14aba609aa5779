import type { Readable } from 'node:stream';
import { spawn } from 'cross-spawn';
import { childEnvironment } from './childEnvironment.ts';

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const MAX_REPORTED_CHARS = 2000;
/** A shorter value is a switch such as "1", and masking it would garble the message. */
const MIN_SECRET_CHARS = 6;

export interface RunProgramOptions {
  timeLimitMs: number;
  /** Variables laid over the environment of this process; no failure repeats their values. */
  secrets?: Record<string, string>;
}

/**
 * Runs a program of the search path and answers what it printed. No shell reads the arguments, except that
 * Windows starts command scripts only through one; cross-spawn quotes them for it.
 */
export function runProgram(
  program: string,
  args: readonly string[],
  { timeLimitMs, secrets = {} }: RunProgramOptions,
): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const child = spawn(program, args, {
    env: { ...childEnvironment(), ...secrets },
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });

  /** Does not wait for the end: the program's own children may hold its output open. */
  function stop(reason: string): void {
    child.kill('SIGKILL');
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
  child.on('error', (error) => reject(new Error(`${program} could not be started: ${error.message}`)));
  child.on('close', (code, signal) => {
    if (code === 0) return resolve(stdout());
    const complaint = maskValues(stderr(), secrets).trim().slice(0, MAX_REPORTED_CHARS);
    reject(new Error(`${program} failed (exit ${code ?? signal})${complaint ? `: ${complaint}` : '.'}`));
  });
  return promise.finally(() => clearTimeout(timer));
}

function maskValues(text: string, secrets: Record<string, string>): string {
  return Object.values(secrets)
    .filter((value) => value.length >= MIN_SECRET_CHARS)
    .reduce((masked, value) => masked.replaceAll(value, '[REDACTED]'), text);
}
