// Keeps the installed packages at the versions of the lock file. It may run on a fresh clone and an older Node.js.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isOnMachine, root, run } from './machine.mjs';

/** npm writes it at the end of an installation. */
export const INSTALLED = 'node_modules/.package-lock.json';

/** The Node.js that the packages bring. npm puts it first on the path of its scripts. */
export const ownNode = join(
  root,
  'node_modules/node/bin',
  process.platform === 'win32' ? 'node.exe' : 'node',
);

export function readPackages(file, folder = root) {
  const path = join(folder, file);
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : {};
}

/** Whether this Node.js is one that runs the program, not only these scripts. */
export function isNodeRecent() {
  const major = (version) => Number.parseInt(version, 10);
  return (
    major(process.versions.node) >= major(readPackages('package-lock.json')['node_modules/node'].version)
  );
}

/** Packages that are missing or installed in another version; those that only developers need where they count. */
export function findStalePackages(forDevelopers, folder = root) {
  const installed = readPackages(INSTALLED, folder);
  const packages = Object.entries(readPackages('package-lock.json', folder));
  return packages.flatMap(([path, { optional, version, dev }]) => {
    // The program's own folders; and a package for another system is installed nowhere else.
    if (!path.includes('node_modules/') || (optional && !installed[path]) || (dev && !forDevelopers))
      return [];
    const isMissing = !installed[path] || !existsSync(join(folder, path));
    return isMissing || installed[path].version !== version ? [{ path, isMissing }] : [];
  });
}

/** Whether there is a Node.js that runs the program, and every package. */
export function isUpToDate(forDevelopers) {
  return hasNode() && findStalePackages(forDevelopers).length === 0;
}

export function hasNode() {
  return isNodeRecent() || existsSync(ownNode);
}

export function updatePackages(forDevelopers) {
  if (isUpToDate(forDevelopers)) return;
  console.log('Installing packages (once; it can take a few minutes) …');
  // Two commands that start at once take turns, wherever there is a program for that.
  const turn = isOnMachine('flock') ? ['flock', 'package-lock.json'] : [];
  const install = [process.execPath, 'scripts/installPackages.mjs', ...(forDevelopers ? ['--dev'] : [])];
  const [command, ...args] = [...turn, ...install];
  run(command, args);
}
