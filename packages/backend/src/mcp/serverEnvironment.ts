import { posix, win32 } from 'node:path';
import { childEnvironment } from '../util/processes/childEnvironment.ts';
import { type McpServerConfig, textValues } from './mcpConfig.ts';

/** Where package managers put programs; a desktop host started from a menu often lacks them. */
const USUAL_PROGRAM_DIRECTORIES = [
  '/usr/local/bin',
  '/opt/homebrew/bin',
  '/usr/bin',
  '/bin',
  '/usr/sbin',
  '/sbin',
];

/** The environment of a server's process: the host's without its secrets, the entry's own, and a full search path. */
export function buildServerEnvironment(
  { command = '', env }: Pick<McpServerConfig, 'command' | 'env'>,
  host: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const environment = { ...childEnvironment(host), ...textValues(env) };
  const isWindows = platform === 'win32';
  const { delimiter, dirname, isAbsolute } = isWindows ? win32 : posix;
  const program = command.trim();
  const current = (environment.PATH || environment.Path || '').trim();
  const entries = [
    ...current.split(delimiter),
    ...(isAbsolute(program) ? [dirname(program)] : []),
    ...(isWindows ? [] : USUAL_PROGRAM_DIRECTORIES),
  ].map((entry) => entry.trim());

  const merged = new Map<string, string>();
  for (const entry of entries) {
    const key = isWindows ? entry.toLowerCase() : entry;
    if (entry !== '' && !merged.has(key)) merged.set(key, entry);
  }
  environment.PATH = [...merged.values()].join(delimiter);
  if (environment.Path !== undefined) environment.Path = environment.PATH;
  return environment;
}

export function resolveServerCwd(cwd: string | undefined): string {
  return cwd?.trim() || process.env.HOME?.trim() || process.cwd();
}
