import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export interface SkillScanRootOptions {
  primaryRoot: string;
  homeDirectory?: string;
  platform?: NodeJS.Platform;
  appDataDirectory?: string;
  codexHome?: string;
  /** Also look where other agents keep their skills. */
  compatibilityRoots?: boolean;
}

/** The directories in which a host looks for skills, first the one where it writes them. */
export function resolveDefaultSkillScanRoots(options: SkillScanRootOptions): string[] {
  const { env } = process;
  const home = (options.homeDirectory ?? homedir()).trim();
  const appData = (options.appDataDirectory ?? env.APPDATA ?? '').trim();
  const codexHome = (options.codexHome ?? env.CODEX_HOME ?? '').trim();
  const isWindows = (options.platform ?? process.platform) === 'win32';
  const withCompatibilityRoots =
    options.compatibilityRoots ||
    ['1', 'true', 'yes'].includes((env.TOVREL_SKILL_COMPAT_ROOTS ?? '').trim().toLowerCase());

  const roots = [options.primaryRoot];
  if (home) roots.push(join(home, '.agents', 'skills'));
  if (home && withCompatibilityRoots) {
    roots.push(join(home, '.claude', 'skills'), join(home, '.codex', 'skills'));
    if (!isWindows) roots.push(join(home, '.config', 'agents', 'skills'));
    else if (appData) roots.push(join(appData, 'agents', 'skills'));
  }
  if (codexHome && withCompatibilityRoots) roots.push(join(codexHome, 'skills'));
  return distinctPaths(roots);
}

/** The paths made absolute, each once, where it came first. */
export function distinctPaths(paths: readonly string[]): string[] {
  return [...new Set(paths.map((path) => resolve(path)))];
}
