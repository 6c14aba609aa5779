// Keeps the installed packages at the versions of the lock file. It may run on a fresh clone and an older Node.js.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './machine.mjs';

/** Packages of the lock file that are missing or installed in another version, by their path. */
export function findStalePackages(folder = root) {
  const readPackages = (file) => JSON.parse(readFileSync(join(folder, file), 'utf8')).packages;
  const installed = existsSync(join(folder, 'node_modules/.package-lock.json'))
    ? readPackages('node_modules/.package-lock.json')
    : {};
  return Object.entries(readPackages('package-lock.json'))
    .filter(([path, { optional, version }]) => {
      // The folder's own entry; and a package for another system is installed nowhere else.
      if (path === '' || (optional && !installed[path])) return false;
      return installed[path]?.version !== version || !existsSync(join(folder, path));
    })
    .map(([path]) => path);
}

/**
 * Installs what is missing or old, and answers whether anything was. Without a network an update leaves the installed
 * packages as they are, and older ones still run the program.
 */
export function updatePackages() {
  if (findStalePackages().length === 0) return false;
  console.log('Installing packages (once; it can take a few minutes) …');
  // Unlike "npm ci" this puts everything back when it fails.
  const options = ['--no-save', '--no-audit', '--no-fund', '--loglevel=error'];
  const { error } = spawnSync('npm', ['install', ...options], { cwd: root, stdio: 'inherit' });
  if (error) throw error;

  const stale = findStalePackages();
  const missing = stale.filter((path) => !existsSync(join(root, path)));
  if (missing.length > 0) {
    console.error(`These packages are missing and could not be installed: ${missing.join(', ')}.`);
    process.exit(1);
  }
  if (stale.length > 0) console.error(`Going on with older versions of these packages: ${stale.join(', ')}.`);
  return stale.length === 0;
}
