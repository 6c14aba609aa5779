import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { removeDirectory } from '../packages/testing/src/removeDirectory.ts';
import { SERVER_FOLDER } from './machine.mjs';
import { runToEnd } from './runToEnd.mjs';

/**
 * Runs Node.js with these arguments to its end; its failure becomes this process's exit code. Shells that it opens and
 * kills meet nobody's own start files, nor leave anything half done among them; what they and killed servers leave
 * elsewhere goes with their home.
 */
export async function runInOwnHome(args) {
  const home = mkdtempSync(join(tmpdir(), 'tovrel-home-'));
  const temporary = join(home, 'tmp');
  mkdirSync(temporary);
  // Some test servers give their users another account.
  chmodSync(home, 0o711);
  // Without start files zsh asks a new user questions.
  writeFileSync(join(home, '.zshrc'), '');

  const PATH = process.env.PATH + delimiter + SERVER_FOLDER;
  const env = { ...process.env, PATH, HOME: home, TMPDIR: temporary };
  const { wasInterrupted } = await runToEnd(process.execPath, args, env);
  await removeDirectory(home);
  if (wasInterrupted) process.exit();
}
