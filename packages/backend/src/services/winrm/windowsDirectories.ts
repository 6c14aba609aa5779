import { win32 } from 'node:path';

const DIRECTORY_CHANGE = /^\s*(?:cd|chdir|set-location)(?:\s+|(?=[.\\/]))(?!\/d\s*$)(?:\/d\s+)?(.+)$/is;
const QUOTED = /"[^"]*"|'[^']*'/g;
/** Everything else can mean something to the shell: a variable, a quote, a home directory, an option. */
const PLAIN_PATH = /^(?![-~])[\p{L}\p{N}_ .:\\/()-]+$/u;

export interface DirectoryChange {
  /** Without double quotes. */
  target: string;
  /** The line goes on after the change, so where it ends is anyone's guess. */
  isCompound: boolean;
}

/** What the command says about the directory to go to, when going there is what it begins with. */
export function readDirectoryChange(command: string): DirectoryChange | undefined {
  const words = DIRECTORY_CHANGE.exec(command)?.[1] ?? '';
  const target = words.replaceAll('"', '').trim();
  return target ? { target, isCompound: /[&|<>;]/.test(words.replaceAll(QUOTED, '')) } : undefined;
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
  { target, isCompound }: DirectoryChange,
  askHost: () => Promise<string | undefined>,
): Promise<string | undefined> {
  if (isCompound) return current;
  return resolveWinCwd(current, target) ?? (await askHost()) ?? current;
}
