// npm test [-- PATH …]: runs the test files below the given paths, or all of them.
import { existsSync, globSync, statSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join, resolve } from 'node:path';
import { TEST_LIMIT_MS } from '../packages/testing/src/timeLimits.ts';
import { root, run } from './machine.mjs';
import { runInOwnHome } from './runInOwnHome.mjs';

const BROWSER_TESTS = join(root, 'apps/desktop/tests');
/** A browser test keeps a host, a browser, its pages and often a display busy at once. */
const CORES_PER_BROWSER_TEST = 3;

function runTests(files, concurrency) {
  return runInOwnHome([
    '--import=./packages/testing/src/endHungTests.ts',
    '--test',
    `--test-concurrency=${Math.max(1, concurrency)}`,
    `--test-timeout=${TEST_LIMIT_MS}`,
    '--test-reporter=spec',
    ...files.sort(),
  ]);
}

const paths = process.argv.slice(2);
const files = (paths.length > 0 ? paths : ['packages', 'apps', 'scripts']).flatMap((path) => {
  if (!existsSync(path)) return [];
  if (statSync(path).isFile()) return [path];
  return globSync(`${path}/**/*.test.{ts,mjs}`, { exclude: (name) => name === 'node_modules' });
});
if (files.length === 0) {
  console.error(`No test files below ${paths.join(', ')}.`);
  process.exit(1);
}

const { plain, inBrowser } = Object.groupBy(files, (file) =>
  resolve(file).startsWith(BROWSER_TESTS) ? 'inBrowser' : 'plain',
);
const cores = availableParallelism();
if (plain) await runTests(plain, cores - 1);
if (inBrowser) {
  // Here, so that the build counts against no test's time.
  run(process.execPath, ['scripts/buildPages.mjs']);
  await runTests(inBrowser, Math.floor(cores / CORES_PER_BROWSER_TEST));
}
