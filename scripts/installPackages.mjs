// Brings the packages to the versions of the lock files: what updatePackages runs, one at a time. With "--dev" those
// that only developers need are among them.
import { existsSync, rmSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { chooseNode, linkNode } from './chooseNode.mjs';
import { root } from './machine.mjs';
import { findStalePackages, INSTALLED, isUpToDate, nodeFolder, nodeLink, readPackages } from './packages.mjs';
import { runNpm } from './runNpm.mjs';
import { updateNode } from './updateNode.mjs';

/** A first installation without a network would otherwise fill the screen with names. */
const NAMED_PACKAGES = 5;

const forDevelopers = process.argv.includes('--dev');

function list(packages) {
  const paths = packages.slice(0, NAMED_PACKAGES).map(({ path }) => path);
  const more = packages.length - paths.length;
  return paths.join(', ') + (more > 0 ? ` and ${more} more` : '');
}

/** Without a network older packages stay, and still run the program. */
function requireNoneMissing(folder) {
  const stale = findStalePackages(folder, forDevelopers);
  const missing = stale.filter(({ isMissing }) => isMissing);
  if (missing.length > 0) {
    console.error(`These packages are missing and could not be installed: ${list(missing)}.`);
    process.exit(1);
  }
  if (stale.length > 0) console.error(`Going on, though these packages are old: ${list(stale)}.`);
}

/**
 * The machine's own Node.js and npm may be old, and npm takes the packages that fit the Node.js by which it runs. So
 * they bring only Node.js and npm, which bring the rest.
 */
async function install() {
  const isFirst = !existsSync(join(nodeFolder, INSTALLED));
  if (findStalePackages(nodeFolder).length > 0) {
    // npm's scripts have the Node.js on their path that this may replace.
    const path = process.env.PATH.split(delimiter).filter((folder) => folder !== dirname(nodeLink));
    process.env.PATH = path.join(delimiter);
    await updateNode();
  }
  requireNoneMissing(nodeFolder);
  const node = chooseNode(forDevelopers);

  // What was there before was chosen, and perhaps compiled, for another Node.js, and may end this one.
  if (isFirst) rmSync(join(root, INSTALLED), { force: true });
  if (findStalePackages(root, forDevelopers).length > 0) {
    // What developers have stays when they start the program.
    const hasAll = forDevelopers || Object.values(readPackages(INSTALLED)).some(({ dev }) => dev);
    const npm = join(nodeFolder, 'node_modules/npm/bin/npm-cli.js');
    await runNpm(root, [node, npm, ...(hasAll ? [] : ['--omit=dev'])]);
  }
  requireNoneMissing(root);
  linkNode(node);
}

// Another command may have brought them while this one waited for its turn.
if (!isUpToDate(forDevelopers)) await install();
