import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { removeDirectory } from './removeDirectory.ts';

/** An empty directory of the test's own, removed when the test ends. */
export function temporaryDirectory(t: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), 'tovrel-test-'));
  t.after(() => removeDirectory(directory));
  return directory;
}
