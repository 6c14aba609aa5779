import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { childEnvironment } from '@tovrel/backend/util/processes/childEnvironment.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer.exe' };

/** Hands an absolute path or an address to the program that the system has for it; that program outlives the host. */
export async function openWithSystem(target: string): Promise<void> {
  const opener = OPENERS[process.platform] ?? 'xdg-open';
  const child = spawn(opener, [target], { env: childEnvironment(), stdio: 'ignore', detached: true });
  child.unref();
  await once(child, 'spawn').catch((error: unknown) => {
    throw new Error(`${target} cannot be opened, since ${opener} does not start: ${messageOf(error)}`);
  });
}
