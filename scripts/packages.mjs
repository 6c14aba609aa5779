// Keeps the installed packages at the versions of the lock file. It may run on a fresh clone and an older Node.js.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './machine.mjs';

/** Three attempts at a download take 5 seconds; npm's own waits would hold up every start without a network for 70. */
const RETRY_OPTIONS = ['--fetch-retry-mintimeout=1000', '--fetch-retry-maxtimeout=4000'];

/** A first installation without a network would otherwise fill the screen with names. */
const NAMED_PACKAGES = 5;

/** Packages of the lock file that are missing or installed in another version. */
export function findStalePackages(folder = root) {
  const readPackages = (file) => JSON.parse(readFileSync(join(folder, file), 'utf8')).packages;
  const installed = existsSync(join(folder, 'node_modules/.package-lock.json'))
    ? readPackages('node_modules/.package-lock.json')
    : {};
  return Object.entries(readPackages('package-lock.json')).flatMap(([path, { optional, version, dev }]) => {
    // The folder's own entry; and a package for another system is installed nowhere else.
    if (path === '' || (optional && !installed[path])) return [];
    const isMissing = !existsSync(join(folder, path));
    const isStale = isMissing || installed[path]?.version !== version;
    return isStale ? [{ path, isMissing, isForDevelopers: dev === true }] : [];
  });
}

/**
 * Installs what is missing or old, and answers whether anything was. Without a network an update leaves the installed
 * packages as they are, and older ones still run the program.
 */
export function updatePackages() {
  if (findStalePackages().length === 0) return false;
  console.log('Installing packages (once; it can take a few minutes) …');
  // Unlike "npm ci" this puts everything back when it fails.
  const options = ['--no-save', '--no-audit', '--no-fund', '--loglevel=error', ...RETRY_OPTIONS];
  const { error } = spawnSync('npm', ['install', ...options], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (error) throw error;

  const stale = findStalePackages();
  const needed = stale.filter(({ isMissing, isForDevelopers }) => isMissing && !isForDevelopers);
  if (needed.length > 0) {
    console.error(`These packages are missing and could not be installed: ${list(needed)}.`);
    process.exit(1);
  }
  if (stale.length > 0) console.error(`Going on, though these packages are old or missing: ${list(stale)}.`);
  return stale.length === 0;
}

function list(packages) {
  const paths = packages.slice(0, NAMED_PACKAGES).map(({ path }) => path);
  const more = packages.length - paths.length;
  return paths.join(', ') + (more > 0 ? ` and ${more} more` : '');
}
