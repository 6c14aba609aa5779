// Brings the packages to the versions of the lock file: what updatePackages runs, one at a time. With
// "--dev" those that only developers need are among them.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { hasLibrary, installPackages, root } from './machine.mjs';
import {
  findStalePackages,
  hasNode,
  INSTALLED,
  isNodeRecent,
  isUpToDate,
  ownNode,
  readPackages,
} from './packages.mjs';

/** Three attempts at a download take 5 seconds; npm's own waits would hold up every start without a network for 70. */
const RETRY_OPTIONS = ['--fetch-retry-mintimeout=1000', '--fetch-retry-maxtimeout=4000'];

/** A first installation without a network would otherwise fill the screen with names. */
const NAMED_PACKAGES = 5;

const installedPath = join(root, INSTALLED);
const forDevelopers = process.argv.includes('--dev');

let wasInterrupted = false;

/**
 * The Node.js that the packages bring needs a library that small systems lack. There a recent one of the machine runs
 * the program, but tests and checks run in the one that all developers have.
 */
function bringsNode() {
  if (['darwin', 'win32'].includes(process.platform) || hasLibrary('libatomic.so.1')) return true;
  if (isNodeRecent() && !forDevelopers) return false;
  if (installPackages('a library that Node.js needs', ['libatomic1'])) return true;
  console.error(
    'The Node.js that the packages bring needs the library libatomic.so.1, which this machine lacks.\n' +
      'On Debian or Ubuntu: sudo apt-get install libatomic1',
  );
  process.exit(1);
}

/** Files that an interrupted installation has left may be cut off, and npm takes them for whole. */
function removeUnfinished() {
  const folders = Object.keys(readPackages('package-lock.json')).map(
    (path) => path.split('node_modules/', 1)[0],
  );
  for (const folder of new Set(folders)) {
    rmSync(join(root, folder, 'node_modules'), { recursive: true, force: true });
  }
}

/** Runs npm to its end, and answers whether it has installed everything or put everything back. */
async function runNpm(options) {
  // Unlike "npm ci" this puts everything back when it fails. Its warnings, and those of the packages' own scripts, tell
  // of a full disk: for npm a file that did not fit is no failure, and its package counts as installed.
  const fixed = ['--no-save', '--no-audit', '--no-fund', '--loglevel=warn', '--foreground-scripts'];
  const npm = spawn('npm', ['install', ...fixed, ...RETRY_OPTIONS, ...options], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'pipe'],
    shell: process.platform === 'win32',
  });
  // Ctrl-C reaches npm by itself, and whoever starts next waits until it has ended.
  process.on('SIGINT', () => (wasInterrupted = true)).on('SIGTERM', () => npm.kill());

  let isDiskFull = false;
  createInterface({ input: npm.stderr }).on('line', (line) => {
    if (isDiskFull) return;
    isDiskFull = /ENOSPC|EDQUOT/.test(line);
    if (isDiskFull) npm.kill();
    else if (/^npm err/i.test(line) && !wasInterrupted) console.error(line);
  });
  const [code, signal] = await once(npm, 'close');
  if (isDiskFull) console.error('The disk is full. README.md says how much space the first start needs.');
  if (signal === 'SIGKILL') console.error('npm was killed, as happens when the memory does not suffice.');
  return { isInstalled: code === 0 && !isDiskFull, isPutBack: code > 0 };
}

/** Service managers start the program by this name, whichever Node.js runs it. */
function linkThisNode() {
  const link = join(root, 'node_modules/.bin/node');
  mkdirSync(dirname(link), { recursive: true });
  rmSync(link, { force: true });
  symlinkSync(process.execPath, link);
}

async function install() {
  // Careful users have npm run no scripts, but one of these brings Node.js.
  const options = [`--ignore-scripts=${!bringsNode()}`];
  // What developers have stays when they start the program.
  const hasAll = forDevelopers || Object.values(readPackages(INSTALLED)).some(({ dev }) => dev);
  if (!hasAll) options.push('--omit=dev');
  const before = hasNode() && existsSync(installedPath) ? readFileSync(installedPath) : undefined;
  try {
    if (!before) removeUnfinished();
    // Until npm has ended, this is an unfinished installation.
    rmSync(installedPath, { force: true });
  } catch ({ message }) {
    console.error(`The installed packages belong to another user: ${message}`);
    return;
  }
  const { isInstalled, isPutBack } = await runNpm(options);
  if (isInstalled) {
    if (!existsSync(ownNode)) linkThisNode();
    return;
  }
  if (before && isPutBack) writeFileSync(installedPath, before);
  else removeUnfinished();
}

function list(packages) {
  const paths = packages.slice(0, NAMED_PACKAGES).map(({ path }) => path);
  const more = packages.length - paths.length;
  return paths.join(', ') + (more > 0 ? ` and ${more} more` : '');
}

// Another command may have brought them while this one waited for its turn.
if (!isUpToDate(forDevelopers)) await install();
if (wasInterrupted) process.exit(1);

// Without a network older packages stay, and still run the program.
const stale = findStalePackages(forDevelopers);
const missing = stale.filter(({ isMissing }) => isMissing);
if (missing.length > 0) {
  console.error(`These packages are missing and could not be installed: ${list(missing)}.`);
  process.exit(1);
}
if (stale.length > 0) console.error(`Going on, though these packages are old: ${list(stale)}.`);
