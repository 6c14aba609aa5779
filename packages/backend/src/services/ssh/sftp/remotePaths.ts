import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';

/** SFTP writes the paths of Windows with slashes. Elsewhere a backslash is part of a name. */
export function normalizeRemotePath(path: string, remoteOs: RemoteOs | undefined): string {
  return remoteOs === 'windows' ? path.replaceAll('\\', '/') : path;
}

export function isAbsoluteRemotePath(path: string): boolean {
  return /^(?:[a-z]:)?\//i.test(path);
}

export function joinRemotePath(base: string, child: string): string {
  if (base === '') return child;
  if (/^[a-z]:\/$/i.test(base)) return base + child;
  return `${base.replace(/\/+$/, '')}/${child}`;
}

/** The directory of an entry. */
export function parentPath(path: string): string {
  return path.replace(/[^/]*$/, '') || '.';
}
