import { writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TestContext } from 'node:test';
import { temporaryDirectory } from './temporaryDirectory.ts';

/** Puts shell scripts, by name, first on the search path until the test ends. */
export function programsOnPath(t: TestContext, scripts: Record<string, string>): void {
  const directory = temporaryDirectory(t);
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(join(directory, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  const before = process.env.PATH;
  process.env.PATH = `${directory}${delimiter}${before}`;
  t.after(() => {
    process.env.PATH = before;
  });
}
