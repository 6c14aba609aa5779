// npm test [-- PATH …]: runs the test files below the given paths, or all of them.
import { spawn } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** No single test takes longer; one that hangs is reported instead of holding up the run. */
const TEST_TIMEOUT_MS = 120_000;

const paths = process.argv.slice(2);
const files = (paths.length > 0 ? paths : ['packages', 'apps']).flatMap((path) => {
  if (!existsSync(path)) return [];
  if (statSync(path).isFile()) return [path];
  return globSync(`${path}/**/*.test.ts`, { exclude: (name) => name === 'node_modules' });
});
if (files.length === 0) {
  console.error(`No test files below ${paths.join(', ')}.`);
  process.exit(1);
}

// Shells that tests open and kill must meet nobody's own start files, nor leave anything half done among them.
// What they and killed servers leave elsewhere goes with their home.
const home = mkdtempSync(join(tmpdir(), 'tovrel-tests-'));
const temporary = join(home, 'tmp');
mkdirSync(temporary);
// Some test servers give their users another account.
chmodSync(home, 0o711);
// Without start files zsh asks a new user questions.
writeFileSync(join(home, '.zshrc'), '');

const child = spawn(
  process.execPath,
  [
    '--import=./packages/testing/src/endHungTests.ts',
    '--test',
    `--test-timeout=${TEST_TIMEOUT_MS}`,
    '--test-reporter=spec',
    ...files.sort(),
  ],
  { stdio: 'inherit', env: { ...process.env, HOME: home, TMPDIR: temporary } },
);
// Ctrl-C reaches the tests by itself; this process only waits for their report.
process.on('SIGINT', () => {});
process.on('SIGTERM', () => child.kill());
child.on('exit', (code) => {
  rmSync(home, { recursive: true, force: true, maxRetries: 3 });
  process.exit(code ?? 1);
});
