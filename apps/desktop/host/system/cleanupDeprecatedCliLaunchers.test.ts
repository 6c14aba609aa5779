/*
 * Runs the cleanup twice on a temporary home folder, first with a user's own file beside the
 * launcher and then without it. Only the file that contains the marker may go.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { cleanupDeprecatedCliLaunchers } from './cleanupDeprecatedCliLaunchers.ts';

test("a former launcher goes, a user's own file of that name stays, and so does its folder", (t) => {
  t.mock.method(console, 'log', () => {});
  const homeDir = temporaryDirectory(t);
  const [own, launcher] = [join(homeDir, '.korll/bin/korll'), join(homeDir, '.korll/bin/korll-tui')];
  mkdirSync(join(homeDir, '.korll/bin'), { recursive: true });
  writeFileSync(own, 'echo mine');
  writeFileSync(launcher, 'exec "$KORLL_BIN"');
  assert.deepEqual(cleanupDeprecatedCliLaunchers({ homeDir, platform: 'linux' }), {
    removedPaths: [launcher],
  });
  // The second run finds no launcher to delete, yet still removes both folders, now that they are
  // empty.
  rmSync(own);
  cleanupDeprecatedCliLaunchers({ homeDir, platform: 'linux' });
  assert.ok(!existsSync(join(homeDir, '.korll')));
});
