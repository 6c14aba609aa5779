import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Where a program is that this machine has on its path. */
export function findProgram(name: string): string | undefined {
  const places = (process.env.PATH ?? '').split(delimiter);
  return places.map((place) => join(place, name)).find((path) => existsSync(path));
}

/** Why a test that needs the program is skipped, if it is. */
export function lacks(program: string): string | false {
  return findProgram(program) === undefined && `This machine has no ${program}.`;
}
