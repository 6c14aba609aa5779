import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeDirectory } from '../packages/testing/src/removeDirectory.ts';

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

  const child = spawn(process.execPath, args, {
    stdio: 'inherit',
    env: { ...process.env, HOME: home, TMPDIR: temporary },
  });
  // Ctrl-C reaches the child by itself; this process only waits for its end.
  let wasInterrupted = false;
  const interrupt = (signal) => {
    wasInterrupted = true;
    if (signal === 'SIGTERM') child.kill();
  };
  process.on('SIGINT', interrupt).on('SIGTERM', interrupt);
  const [code] = await once(child, 'exit');
  process.off('SIGINT', interrupt).off('SIGTERM', interrupt);
  await removeDirectory(home);
  if (code !== 0) process.exitCode = code ?? 1;
  if (wasInterrupted) process.exit();
}
