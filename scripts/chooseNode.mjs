import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, relative } from 'node:path';
import { installPackages } from './machine.mjs';
import { isNodeRecent, nodeLink, OLDEST_NODE, ownNode } from './packages.mjs';

/** Answers the version of a Node.js, or why it does not run here. */
export function tryNode(node) {
  if (!node) return { fault: 'there is none for this system.' };
  const { status, stdout, stderr, error } = spawnSync(node, ['--version'], { encoding: 'utf8' });
  return status === 0 ? { version: stdout.trim() } : { fault: (error?.message ?? stderr).trim() };
}

/**
 * Answers the Node.js that runs everything. Where the one that the packages bring does not run, a recent one of the
 * machine will do for the program, but tests and checks run in the one that all developers have.
 */
export function chooseNode(forDevelopers) {
  const { version, fault = `it is still ${version}.` } = tryNode(ownNode);
  if (version && isNodeRecent(version)) return ownNode;
  if (isNodeRecent() && !(ownNode && forDevelopers)) return process.execPath;
  // Small systems lack it.
  const lacksLibrary = fault.includes('libatomic.so.1');
  if (lacksLibrary && installPackages('a library that Node.js needs', ['libatomic1'])) return ownNode;
  console.error(
    `The Node.js that the packages bring does not run here: ${fault}\n${
      lacksLibrary
        ? 'On Debian or Ubuntu: sudo apt-get install libatomic1'
        : `Install Node.js ${OLDEST_NODE} or newer on this machine.`
    }`,
  );
  // For npm's scripts it stands before the one that is to be installed.
  if (!isNodeRecent()) rmSync(nodeLink, { force: true });
  process.exit(1);
}

/**
 * What "node" is on Windows. cmd.exe reads a script in a code page of its own, in which a folder like Müller has another
 * name: so this one sets out from where it stands, which only a subroutine learns when "node" is called in quotes. Where that
 * leads to no Node.js, it takes the next one on the path, as other systems do by themselves.
 */
function scriptFor(target) {
  return [
    '@goto start',
    ':find',
    `@set "node=%~dp0${target}"`,
    '@exit /b',
    ':start',
    '@setlocal',
    '@call :find',
    '@if not exist "%node%" set node=node.exe',
    '@endlocal & "%node%" %*',
    '',
  ].join('\r\n');
}

export function linkNode(node) {
  // The installation may belong to another user.
  if (existsSync(nodeLink) && realpathSync(nodeLink) === realpathSync(node)) return;
  const folder = dirname(nodeLink);
  mkdirSync(folder, { recursive: true });
  if (process.platform === 'win32') {
    writeFileSync(nodeLink, scriptFor(relative(folder, node)));
  } else {
    rmSync(nodeLink, { force: true });
    // The program's folder can be moved.
    symlinkSync(node === ownNode ? relative(folder, node) : node, nodeLink);
  }
}
