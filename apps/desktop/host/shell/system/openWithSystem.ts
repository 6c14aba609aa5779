import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { childEnvironment } from '@tovrel/backend/util/processes/childEnvironment.ts';
import { isWebAddress } from '@tovrel/shared/desktop/pagePolicy.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

/** The program that hands an absolute path or an address on, with its arguments. */
export function findOpener(target: string, platform = process.platform): [string, ...string[]] {
  if (platform === 'darwin') return ['open', target];
  if (platform !== 'win32') return ['xdg-open', target];
  if (!isWebAddress(target)) return ['explorer.exe', target];
  // For an address with a query, explorer shows a folder. This one takes the rest of its line as it stands, so nothing in it
  // may need quotes.
  return ['rundll32.exe', 'url.dll,FileProtocolHandler', new URL(target).href];
}

/** Hands an absolute path or an address to the program that the system has for it; that program outlives the host. */
export async function openWithSystem(target: string): Promise<void> {
  const [opener, ...args] = findOpener(target);
  const child = spawn(opener, args, { env: childEnvironment(), stdio: 'ignore', detached: true });
  child.unref();
  await once(child, 'spawn').catch((error: unknown) => {
    throw new Error(`${target} cannot be opened, since ${opener} does not start: ${messageOf(error)}`);
  });
}
