// npm test [-- PATH …]: runs the test files below the given paths, or all of them.
import { existsSync, globSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { TEST_LIMIT_MS } from '../packages/testing/src/timeLimits.ts';
import { root, run } from './machine.mjs';
import { runInOwnHome } from './runInOwnHome.mjs';

const BROWSER_TESTS = join(root, 'apps/desktop/tests');
/** A browser test keeps a host, a browser, its pages and often a display busy at once. */
const CORES_PER_BROWSER_TEST = 3;
/** More than these have not failed by chance. */
const MOST_REPEATED_FILES = 8;

/** Answers the files in which a test has failed. Whatever else stops the test runner ends this process, too. */
async function runTests(files, concurrency) {
  process.exitCode = 0;
  const reports = mkdtempSync(join(tmpdir(), 'tovrel-tests-'));
  const failures = join(reports, 'failures');
  await runInOwnHome([
    '--import=./packages/testing/src/endHungTests.ts',
    '--test',
    `--test-concurrency=${Math.max(1, concurrency)}`,
    `--test-timeout=${TEST_LIMIT_MS}`,
    '--test-reporter=spec',
    '--test-reporter-destination=stdout',
    `--test-reporter=${import.meta.resolve('./failedFiles.mjs')}`,
    `--test-reporter-destination=${failures}`,
    ...files.sort(),
  ]);
  const failed = existsSync(failures) ? readFileSync(failures, 'utf8').split('\n').filter(Boolean) : [];
  rmSync(reports, { recursive: true });
  if (process.exitCode !== 0 && failed.length === 0) process.exit();
  return failed;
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
let failed = plain ? await runTests(plain, cores - 1) : [];
if (inBrowser) {
  // Here, so that the build counts against no test's time.
  run(process.execPath, ['scripts/buildPages.mjs']);
  failed.push(...(await runTests(inBrowser, Math.floor(cores / CORES_PER_BROWSER_TEST))));
}
// Among two thousand tests that keep the whole machine busy, one may fail by that alone.
if (paths.length === 0 && failed.length > 0 && failed.length <= MOST_REPEATED_FILES) {
  console.log(`\nFailed, and run once more by themselves:\n${failed.join('\n')}\n`);
  failed = await runTests(failed, 1);
}
process.exitCode = failed.length > 0 ? 1 : 0;
