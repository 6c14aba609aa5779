import { existsSync, symlinkSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TestContext } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

/** A bash by the name of its program, such as "bash-4.2", and why a test that needs it is skipped. */
export function bashOnPath(name: string) {
  const program = process.env
    .PATH!.split(delimiter)
    .map((directory) => join(directory, name))
    .find(existsSync);
  return {
    skip: program === undefined && `There is no ${name} on the path.`,
    /** The path for SHELL, under the name by which everybody knows it. */
    shellFor(t: TestContext): string {
      const shell = join(temporaryDirectory(t), 'bash');
      symlinkSync(program!, shell);
      return shell;
    },
  };
}
