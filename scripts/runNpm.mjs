import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { npmEnvironment } from './npmEnvironment.mjs';
import { INSTALLED, readPackages } from './packages.mjs';

const OPTIONS = [
  // What a package's script compiles fits one Node.js alone, and none of ours needs one.
  '--ignore-scripts',
  '--no-save',
  '--no-audit',
  '--no-fund',
  // Warnings tell of a full disk: for npm a file that did not fit is no failure, and its package counts as installed.
  '--loglevel=warn',
  // Three attempts at a download take 5 seconds; npm's own waits would hold up every start without a network for 70.
  '--fetch-retry-mintimeout=1000',
  '--fetch-retry-maxtimeout=4000',
];

/** Files that an interrupted installation has left may be cut off, and npm takes them for whole. */
function removeUnfinished(folder) {
  const paths = Object.keys(readPackages('package-lock.json', folder));
  for (const owner of new Set(paths.map((path) => path.split('node_modules/', 1)[0])))
    rmSync(join(folder, owner, 'node_modules'), { recursive: true, force: true });
}

/**
 * Has the disk take in what Linux gives it within half a minute, oldest first. A power failure would otherwise leave empty
 * packages that count as installed, or a Node.js that cannot mend itself.
 */
function sync(...args) {
  if (process.platform === 'linux') spawnSync('sync', args, { stdio: 'ignore' });
}

/** Runs npm to its end, and answers whether it has installed everything or put everything back. */
async function install(folder, [program, ...args]) {
  const settings = mkdtempSync(join(tmpdir(), 'tovrel-npm-'));
  // Unlike "npm ci" this puts everything back when it fails.
  const npm = spawn(program, [...args, 'install', ...OPTIONS], {
    cwd: folder,
    env: npmEnvironment(settings),
    stdio: ['ignore', 'ignore', 'pipe'],
    // There the machine's npm is a script.
    shell: program === 'npm' && process.platform === 'win32',
  });
  // Ctrl-C reaches npm by itself, and whoever starts next waits until it has ended.
  let wasInterrupted = false;
  const interrupt = () => (wasInterrupted = true);
  const stop = () => npm.kill();
  process.on('SIGINT', interrupt).on('SIGTERM', stop);

  let isDiskFull = false;
  createInterface({ input: npm.stderr }).on('line', (line) => {
    if (isDiskFull) return;
    isDiskFull = /ENOSPC|EDQUOT/.test(line);
    if (isDiskFull) npm.kill();
    else if (/^npm err/i.test(line) && !wasInterrupted) console.error(line);
  });
  const [code, signal] = await once(npm, 'close');
  process.off('SIGINT', interrupt).off('SIGTERM', stop);
  rmSync(settings, { recursive: true });
  if (isDiskFull) console.error('The disk is full. README.md says how much space the first start needs.');
  if (signal === 'SIGKILL') console.error('npm was killed, as happens when the memory does not suffice.');
  return { isInstalled: code === 0 && !isDiskFull, isPutBack: code > 0, wasInterrupted };
}

/** Has npm, given as a program and its arguments, bring a folder's packages to the versions of its lock file. */
export async function runNpm(folder, npm) {
  const installedPath = join(folder, INSTALLED);
  const before = existsSync(installedPath) ? readFileSync(installedPath) : undefined;
  try {
    if (!before?.length) removeUnfinished(folder);
    // Until npm has ended, this is an unfinished installation.
    rmSync(installedPath, { force: true });
    if (before) sync(dirname(installedPath));
  } catch ({ message }) {
    console.error(`The installed packages belong to another user: ${message}`);
    return;
  }
  const { isInstalled, isPutBack, wasInterrupted } = await install(folder, npm);
  if (isInstalled) {
    sync('-f', folder);
  } else {
    if (before?.length && isPutBack) writeFileSync(installedPath, before);
    else removeUnfinished(folder);
  }
  if (wasInterrupted) process.exit(1);
}
