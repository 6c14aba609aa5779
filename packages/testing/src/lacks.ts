import { existsSync } from 'node:fs';
import { delimiter, join, relative } from 'node:path';
import { test } from 'node:test';
import { isInstalled } from '../../../scripts/machine.mjs';

/** Where a program is that this machine has on its path. */
export function findProgram(name: string): string | undefined {
  const places = (process.env.PATH ?? '').split(delimiter);
  return places.map((place) => join(place, name)).find((path) => existsSync(path));
}

/** Why a test that needs the program or library is skipped, if it is. */
export function lacks(name: string): string | false {
  return !isInstalled(name) && `This machine has no ${name}.`;
}

/** Skips the test file from here on where the machine lacks one of the programs or libraries that it needs. */
export async function requirePrograms(...names: string[]): Promise<void> {
  const skip = names.map(lacks).find(Boolean);
  if (!skip) return;
  test(relative('', process.argv[1]!), { skip });
  // Nothing that is still to come keeps the process alive, and it need not come.
  process.once('beforeExit', () => process.exit());
  await new Promise(() => {});
}
