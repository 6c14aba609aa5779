import { win32 } from 'node:path';

const DIRECTORY_CHANGE = /^\s*(?:cd|chdir|set-location)(?:\s+|(?=[.\\/]))(?:\/d(?:\s+|$))?(.+)$/is;
/** Everything else can mean something to the shell: a variable, a quote, a home directory, an option. */
const PLAIN_PATH = /^(?![-~])[\p{L}\p{N}_ .:\\/()-]+$/u;
/** With one of these the line does more than change the directory. */
const MORE_THAN_A_PATH = /[&|<>;]/;

/** Where the command wants to go, when changing the directory is what it is for. */
export function readDirectoryChange(command: string): string | undefined {
  return DIRECTORY_CHANGE.exec(command)?.[1]?.replaceAll('"', '').trim() || undefined;
}

/** The directory that a change leads to, or nothing when only the host can say. */
export function resolveWinCwd(current: string | undefined, target: string): string | undefined {
  if (!PLAIN_PATH.test(target)) return undefined;
  if (/^[a-z]:$/i.test(target)) return `${target}\\`;
  if (/^[a-z]:[\\/]/i.test(target)) return win32.resolve(target);
  const isOnCurrentDrive = current && /^[a-z]:\\/i.test(current) && !target.includes(':');
  return isOnCurrentDrive ? win32.resolve(current, target) : undefined;
}

/** The directory after a change that has succeeded; where it cannot be known, everything stays as it was. */
export async function followDirectoryChange(
  current: string | undefined,
  target: string,
  askHost: () => Promise<string | undefined>,
): Promise<string | undefined> {
  if (MORE_THAN_A_PATH.test(target)) return current;
  return resolveWinCwd(current, target) ?? (await askHost()) ?? current;
}
