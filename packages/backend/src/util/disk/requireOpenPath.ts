/** Opens a file or a directory with the program that the system has for it. */
export type OpenPath = (path: string) => Promise<unknown>;

/** The host's way to open paths; fails where there is none. */
export function requireOpenPath(openPath: OpenPath | undefined): OpenPath {
  if (!openPath) throw new Error('Open operation is not supported in this runtime');
  return openPath;
}
