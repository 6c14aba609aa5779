import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';

const BACKSLASH = '\\';

/** Puts a name below a directory as the machine of the directory writes it. */
export function joinPathForOs(base: string, name: string, os?: RemoteOs): string {
  const child = name.replace(os === 'unix' ? /^\/+/ : /^[/\\]+/, '');
  if (base === '' || base === '.') return child;
  if (os !== 'windows') return base === '/' ? `/${child}` : `${base.replace(/\/+$/, '')}/${child}`;
  if (/^[a-z]:\\$/i.test(base)) return base + child;
  return base.replace(/[/\\]+$/, '') + BACKSLASH + child;
}

/** The last name of a path; empty for a root or a drive. */
export function basenamePathForOs(path: string, os?: RemoteOs): string {
  if (os !== 'windows') return path.replace(/\/+$/, '').split('/').at(-1)!;
  const name = path
    .replace(/[/\\]+$/, '')
    .split(/[/\\]+/)
    .at(-1)!;
  return /^[a-z]:$/i.test(name) ? '' : name;
}

/** The directory that holds the entry of a path. */
export function parentPathForOs(path: string, os?: RemoteOs): string {
  return path.replace(os === 'windows' ? /[^/\\]*[/\\]*$/ : /[^/]*\/*$/, '') || '.';
}

/** The form in which two paths of one machine are equal exactly when they name the same place. */
export function normalizePathForCompare(path: string, os?: RemoteOs): string {
  if (isWindowsPath(path, os)) return path.replaceAll('/', BACKSLASH).replace(/\\+$/, '').toLowerCase();
  return path.replace(/\/+$/, '') || '/';
}

export function pathsEqual(a: string, b: string, os?: RemoteOs): boolean {
  return normalizePathForCompare(a, os) === normalizePathForCompare(b, os);
}

export function isSameOrDescendantPath(candidate: string, ancestor: string, os?: RemoteOs): boolean {
  const parent = normalizePathForCompare(ancestor, os);
  const child = normalizePathForCompare(candidate, os);
  const separator = isWindowsPath(ancestor, os) ? BACKSLASH : '/';
  return child === parent || child.startsWith(parent.endsWith(separator) ? parent : parent + separator);
}

/** Where the machine is not known yet, the path itself tells. */
function isWindowsPath(path: string, os: RemoteOs | undefined): boolean {
  return os === 'windows' || (os === undefined && (/^[a-z]:[/\\]/i.test(path) || path.includes(BACKSLASH)));
}
