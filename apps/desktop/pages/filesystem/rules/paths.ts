// Paths of any tab's machine, POSIX and Windows alike.

const TRAILING_SEPARATORS = /[/\\]+$/;
const BARE_DRIVE = /^[a-z]:$/i;

/** Always with "/", which Windows takes too. */
export function joinPath(basePath: string, leafName: string): string {
  const leaf = leafName.trim();
  if (!leaf) return basePath;
  if (!basePath || basePath === '.') return leaf;
  return `${basePath.replace(/\/+$/, '')}/${leaf.replace(/^\/+/, '')}`;
}

/** Null for a root, and for the current directory. */
export function parentPath(path: string): string | null {
  const trimmed = path.trim();
  const bare = trimmed.replace(TRAILING_SEPARATORS, '');
  if (!bare || trimmed === '.' || BARE_DRIVE.test(bare)) return null;
  const separator = Math.max(bare.lastIndexOf('/'), bare.lastIndexOf('\\'));
  if (separator < 0) return '.';
  if (separator === 0) return bare[0];
  const parent = bare.slice(0, separator);
  return BARE_DRIVE.test(parent) ? `${parent}\\` : parent;
}

/** A path that the user has typed, as seen from the directory that is shown; the host would begin at the shell's. */
export function typedPath(typed: string, currentPath: string): string {
  if (!currentPath || !typed || /^([~/\\]|[a-z]:)/i.test(typed)) return typed;
  return typed.split('/').reduce((path, step) => {
    if (step === '..') return parentPath(path) ?? path;
    return step === '.' ? path : joinPath(path, step);
  }, currentPath);
}

/** A root is its own name. */
export function basenameFromPath(path: string): string {
  const trimmed = path.trim();
  return trimmed.split(/[/\\]/).findLast(Boolean) ?? trimmed;
}

export function normalizePathForCompare(path: string): string {
  return path.replaceAll('\\', '/').replace(/\/+$/, '') || '/';
}

/** @public */
export function isSameOrDescendantPath(candidatePath: string, rootPath: string): boolean {
  return `${normalizePathForCompare(candidatePath)}/`.startsWith(`${normalizePathForCompare(rootPath)}/`);
}

export function normalizeFileNameForConflict(name: string, osType: string | undefined): string {
  return osType === 'windows' ? name.toLocaleLowerCase() : name;
}

/** The host drops blanks around a directory's path; a closing "/" keeps those that end its name. */
export function protectTrailingBlanks(directory: string): string {
  return /\s$/.test(directory) ? `${directory}/` : directory;
}
