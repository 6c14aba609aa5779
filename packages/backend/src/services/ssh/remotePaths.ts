/** SFTP speaks of paths with slashes, on Windows machines too. */
export function normalizeRemotePath(path: string): string {
  return path.replaceAll('\\', '/');
}

export function isAbsoluteRemotePath(path: string): boolean {
  return /^(?:[a-z]:)?\//i.test(path);
}

export function joinRemotePath(base: string, child: string): string {
  if (base === '') return child;
  if (/^[a-z]:\/$/i.test(base)) return base + child;
  return `${base.replace(/\/+$/, '')}/${child}`;
}
