/*
 * Passes an API key to a command line tool and reports how that went with the key masked. The key
 * is trimmed first, then the arguments are built twice: with the key for the runner, with the mask
 * for the answer. Failures come back as `ok: false` with an error text, so callers need not catch
 * a runner that throws. The runner can be replaced, and by default starts a real process with a
 * time limit.
 */
import { execFile } from 'node:child_process';
import { childEnvironment } from '../../util/processes/childEnvironment.ts';

const TIME_LIMIT_MS = 20_000;
const MASK = '[REDACTED]';

export interface ZavioKeyHandOff {
  ok: boolean;
  /** The command line with the key masked. */
  argv: string[];
  stdout: string;
  stderr: string;
  error?: string;
}

interface ToolOutcome {
  status: number | null;
  signal: string | null;
  stdout: string;
  stderr: string;
  /** Why the tool could not be run to its end. */
  error?: Error;
}

export type ZavioRunner = (file: string, args: string[]) => ToolOutcome | Promise<ToolOutcome>;

export function buildZavioKeysAddArgv(key: string, binaryPath?: string, keyLabel?: string): string[] {
  return [binaryPath?.trim() || 'zavio', 'keys', 'add', '-k', key, '-l', keyLabel?.trim() || 'tovrel'];
}

/** Hands an API key to the Zavio tool, which keeps it; nothing of the answer holds the key in clear. */
export async function applyZavioApiKey(
  apiKey: string,
  binaryPath?: string,
  keyLabel?: string,
  run: ZavioRunner = runTool,
): Promise<ZavioKeyHandOff> {
  const key = apiKey.trim();
  // Must come before `mask`: `replaceAll` with an empty key would put the mask between all
  // characters.
  if (!key) return { ok: false, argv: [], stdout: '', stderr: '', error: 'empty api key' };

  const mask = (text: string | null | undefined) => (text ?? '').replaceAll(key, MASK);
  const [file = '', ...args] = buildZavioKeysAddArgv(key, binaryPath, keyLabel);
  // Masked once more after building, since the path or the label may contain the key as well.
  const argv = buildZavioKeysAddArgv(MASK, binaryPath, keyLabel).map(mask);
  try {
    const { status, signal, stdout, stderr, error } = await run(file, args);
    const answer = { argv, stdout: mask(stdout), stderr: mask(stderr) };
    if (error) return { ok: false, ...answer, error: mask(error.message) };
    if (status === 0) return { ok: true, ...answer };
    // The tool's own words come first; without them the status is told, or the signal when there
    // is no status, as in "exit SIGTERM".
    return { ok: false, ...answer, error: answer.stderr.trim() || `exit ${status ?? signal}` };
  } catch (error) {
    return { ok: false, argv, stdout: '', stderr: '', error: mask((error as Error).message) };
  }
}

function runTool(file: string, args: string[]): Promise<ToolOutcome> {
  return new Promise((resolve) => {
    const options = { timeout: TIME_LIMIT_MS, killSignal: 'SIGKILL', env: childEnvironment() } as const;
    const child = execFile(file, args, options, (failure, stdout, stderr) => {
      const outcome = { status: child.exitCode, signal: child.signalCode, stdout, stderr };
      // A timeout sets `killed`. Otherwise a text code such as ENOENT means that the tool could
      // not be run, while a numeric one is an ordinary exit, already told by `status`.
      if (failure?.killed) resolve({ ...outcome, error: new Error(`${file} did not end in time.`) });
      else resolve(typeof failure?.code === 'string' ? { ...outcome, error: failure } : outcome);
    });
    // Ends the input, so that a tool reading it does not wait until the time limit.
    child.stdin?.end();
  });
}
