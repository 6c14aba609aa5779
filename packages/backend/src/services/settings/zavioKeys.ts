import { type SpawnSyncReturns, spawnSync } from 'node:child_process';
import { childEnvironment } from '../../util/childEnvironment.ts';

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

export type ZavioRunner = (
  file: string,
  args: string[],
) => Pick<SpawnSyncReturns<string>, 'status' | 'signal' | 'stdout' | 'stderr' | 'error'>;

export function buildZavioKeysAddArgv(key: string, binaryPath?: string, keyLabel?: string): string[] {
  return [binaryPath?.trim() || 'zavio', 'keys', 'add', '-k', key, '-l', keyLabel?.trim() || 'tovrel'];
}

/** Hands an API key to the Zavio tool, which keeps it; nothing of the answer holds the key in clear. */
export function applyZavioApiKey(
  apiKey: string,
  binaryPath?: string,
  keyLabel?: string,
  run: ZavioRunner = runTool,
): ZavioKeyHandOff {
  const key = apiKey.trim();
  if (!key) return { ok: false, argv: [], stdout: '', stderr: '', error: 'empty api key' };

  const mask = (text: string | null | undefined) => (text ?? '').replaceAll(key, MASK);
  const [file = '', ...args] = buildZavioKeysAddArgv(key, binaryPath, keyLabel);
  const argv = buildZavioKeysAddArgv(MASK, binaryPath, keyLabel).map(mask);
  try {
    const { status, signal, stdout, stderr, error } = run(file, args);
    const answer = { argv, stdout: mask(stdout), stderr: mask(stderr) };
    if (error) return { ok: false, ...answer, error: mask(error.message) };
    if (status === 0) return { ok: true, ...answer };
    return { ok: false, ...answer, error: answer.stderr.trim() || `exit ${status ?? signal}` };
  } catch (error) {
    return { ok: false, argv, stdout: '', stderr: '', error: mask((error as Error).message) };
  }
}

function runTool(file: string, args: string[]): SpawnSyncReturns<string> {
  return spawnSync(file, args, { encoding: 'utf8', timeout: TIME_LIMIT_MS, env: childEnvironment() });
}
