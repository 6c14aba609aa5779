import { copyFileSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { tryNode } from './chooseNode.mjs';
import { root } from './machine.mjs';
import { findNode, INSTALLED, nodeFolder } from './packages.mjs';
import { runNpm } from './runNpm.mjs';

/** On the disk of the packages that it is to replace, and of a name that Git and all checks overlook. */
const besideFolder = join(root, 'scripts/node_modules');
const nextFolder = join(besideFolder, 'next');

function hasNode(folder) {
  return Boolean(tryNode(findNode(INSTALLED, folder)).version);
}

function replacePackages() {
  const installed = join(nodeFolder, 'node_modules');
  const former = join(nextFolder, 'former');
  try {
    // Windows lets a program that runs be moved, but not removed.
    renameSync(installed, former);
  } catch (error) {
    // A container moves no folder that its image has brought.
    if (error.code !== 'EXDEV') throw error;
    rmSync(installed, { recursive: true });
  }
  try {
    renameSync(join(nextFolder, 'node_modules'), installed);
  } catch (error) {
    renameSync(former, installed);
    throw error;
  }
}

function tidyUp() {
  try {
    rmSync(besideFolder, { recursive: true, force: true });
  } catch {
    // What still runs there goes with the next update.
  }
}

/**
 * Brings Node.js and npm to the versions of their lock file. npm takes a Node.js that it cannot fetch for one that nobody
 * needs, and it can be cut off at any moment. So the new one is installed beside the one that works, and takes its place
 * once it works too.
 */
export async function updateNode() {
  if (!hasNode(nodeFolder)) return runNpm(nodeFolder, ['npm']);
  tidyUp();
  try {
    mkdirSync(nextFolder, { recursive: true });
    for (const file of ['package.json', 'package-lock.json'])
      copyFileSync(join(nodeFolder, file), join(nextFolder, file));
    await runNpm(nextFolder, ['npm']);
    if (hasNode(nextFolder)) replacePackages();
  } catch ({ message }) {
    console.error(`The installed Node.js stays as it is: ${message}`);
  }
  tidyUp();
}
