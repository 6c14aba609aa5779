// npm test [-- PATH …]: runs the test files below the given paths, or all of them.
import { existsSync, globSync, statSync } from 'node:fs';
import { runInOwnHome } from './runInOwnHome.mjs';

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

runInOwnHome([
  '--import=./packages/testing/src/endHungTests.ts',
  '--test',
  `--test-timeout=${TEST_TIMEOUT_MS}`,
  '--test-reporter=spec',
  ...files.sort(),
]);
