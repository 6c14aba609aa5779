import { spawn } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Runs Node.js with these arguments and ends as it does. Shells that it opens and kills meet nobody's own start files,
 * nor leave anything half done among them; what they and killed servers leave elsewhere goes with their home.
 */
export function runInOwnHome(args) {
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
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => child.kill());
  child.on('exit', (code) => {
    rmSync(home, { recursive: true, force: true, maxRetries: 3 });
    process.exit(code ?? 1);
  });
}
