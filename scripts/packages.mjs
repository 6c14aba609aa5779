// Keeps the installed packages at the versions of the lock files. It may run on a fresh clone and an older Node.js.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isOnMachine, root, run } from './machine.mjs';

/** npm writes it at the end of an installation. */
export const INSTALLED = 'node_modules/.package-lock.json';

/** The packages in it are the Node.js that runs everything, and the npm that brings all others. */
export const nodeFolder = join(root, 'scripts/node');

/**
 * By this name npm's scripts and service managers find the Node.js that runs everything. On Windows a .bat goes before a
 * .cmd, whoever has left one there.
 */
export const nodeLink = join(root, 'node_modules/.bin', process.platform === 'win32' ? 'node.bat' : 'node');

/** The major version from which on the program itself runs, and not only these scripts. */
export const OLDEST_NODE = 26;

export function readPackages(file, folder = root) {
  const path = join(folder, file);
  // A power failure may have left it empty.
  const text = existsSync(path) && readFileSync(path, 'utf8');
  return text ? JSON.parse(text).packages : {};
}

let ownLibc;

function findLibc() {
  ownLibc ??= process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl';
  return ownLibc;
}

function isForThisMachine({ os, cpu, libc }) {
  if (os && !os.includes(process.platform)) return false;
  if (cpu && !cpu.includes(process.arch)) return false;
  return !libc || libc.includes(findLibc());
}

/** Where the packages of such a file have their Node.js for this machine; undefined if there is none among them. */
export function findNode(file, folder) {
  const [path, description] =
    Object.entries(readPackages(file, folder)).find(
      ([, description]) => description.bin?.node && isForThisMachine(description),
    ) ?? [];
  return path && join(folder, path, description.bin.node);
}

/** The Node.js that the packages bring; undefined on a system for which there is none. */
export const ownNode = findNode('package-lock.json', nodeFolder);

/** Whether a Node.js, this one unless another is named, runs the program, and not only these scripts. */
export function isNodeRecent(version = process.version) {
  return Number.parseInt(version.slice(1), 10) >= OLDEST_NODE;
}

/** Packages that are missing or installed in another version; those that only developers need where they count. */
export function findStalePackages(folder, forDevelopers) {
  const installed = readPackages(INSTALLED, folder);
  const packages = Object.entries(readPackages('package-lock.json', folder));
  // The program's own folders have no such path.
  const isOwn = (path) => !path.includes('node_modules/');
  const users = packages.filter(([path]) => isOwn(path) || installed[path]).map(([, user]) => user);
  const used = new Set(
    users.flatMap((user) => Object.keys({ ...user.dependencies, ...user.optionalDependencies })),
  );

  return packages.flatMap(([path, description]) => {
    if (isOwn(path) || (description.dev && !forDevelopers)) return [];
    if (!installed[path] && description.optional) {
      const isUsed = used.has(path.replace('node_modules/', '')) && isForThisMachine(description);
      if (!isUsed || (description.bin?.node && isNodeRecent())) return [];
    }
    const isMissing = !installed[path] || !existsSync(join(folder, path));
    return isMissing || installed[path].version !== description.version ? [{ path, isMissing }] : [];
  });
}

/** Whether there is a Node.js that runs the program, and every package. */
export function isUpToDate(forDevelopers) {
  return (
    existsSync(nodeLink) &&
    findStalePackages(nodeFolder).length === 0 &&
    findStalePackages(root, forDevelopers).length === 0
  );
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
