import type { BigIntStats } from 'node:fs';
import { readdir, readlink, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';

/** Links that lead to links; more are a circle. */
const MAX_LINKS = 40;

export interface OwnPlaces {
  /** All that lies in them is Tovrel's own. */
  directories: readonly string[];
  /** What of it the agent looks after itself. */
  open(): Promise<string[]>;
}

/**
 * The files of Tovrel itself that decide what may happen or hold secrets. They are known by what they are: a link, another
 * spelling or a second name leads to them as well. A path of another machine counts as one of this machine, because a
 * connection may lead back here.
 */
export class OwnFiles {
  readonly #places: OwnPlaces;

  constructor(places: OwnPlaces) {
    this.#places = places;
  }

  /** Whether writing to the path would change or add such a file, or else copying all that lies there take one along. */
  async includes(path: string, isCopied = false): Promise<boolean> {
    const target = await followLinks(isAbsolute(path) ? path : join(homedir(), path));
    const own = await Promise.all(this.#places.directories.map(identify));
    const open = await Promise.all((await this.#places.open()).map(identify));
    const isOwn = async (place: string) => {
      const around = await Promise.all(withParents(place).map(identify));
      const found = around.find((identity) => open.includes(identity) || own.includes(identity));
      return found !== undefined && !open.includes(found);
    };
    if (await isOwn(target)) return true;
    if (isCopied && (await this.#lieBelow(target))) return true;
    for (const name of await this.#findOtherNames(target)) if (await isOwn(name)) return true;
    return false;
  }

  async #lieBelow(path: string): Promise<boolean> {
    const directories = await Promise.all(this.#places.directories.map((place) => followLinks(place)));
    const around = await Promise.all(directories.flatMap(withParents).map(identify));
    return around.includes(await identify(path));
  }

  /** The names that a file with several ones has in Tovrel's directories. */
  async #findOtherNames(path: string): Promise<string[]> {
    const status = await readStatus(path);
    if (!status?.isFile() || status.nlink < 2n) return [];
    const identity = await identify(path);
    const names: string[] = [];
    for (const directory of this.#places.directories) {
      const entries = await readdir(directory, { recursive: true, withFileTypes: true }).catch(() => []);
      for (const entry of entries) {
        const name = join(entry.parentPath, entry.name);
        if (entry.isFile() && (await identify(name)) === identity) names.push(name);
      }
    }
    return names;
  }
}

/** Where a write to the path would arrive, also when nothing is there yet. */
export async function followLinks(path: string, links = 0): Promise<string> {
  const existing = await realpath(path).catch(() => undefined);
  const parent = dirname(path);
  if (existing !== undefined || parent === path) return existing ?? path;
  const directory = await followLinks(parent, links);
  const link = links < MAX_LINKS ? await readlink(path).catch(() => undefined) : undefined;
  return link === undefined
    ? join(directory, basename(path))
    : followLinks(resolve(directory, link), links + 1);
}

/** The same text for the same file, however it is reached; what is missing goes by its name in its directory. */
async function identify(path: string): Promise<string> {
  const status = await readStatus(path);
  if (status) return `${status.dev}:${status.ino}`;
  const parent = dirname(path);
  return parent === path ? path : `${await identify(parent)}/${basename(path).toLowerCase()}`;
}

/** The path and all directories around it, innermost first. */
function withParents(path: string): string[] {
  const parent = dirname(path);
  return parent === path ? [path] : [path, ...withParents(parent)];
}

function readStatus(path: string): Promise<BigIntStats | undefined> {
  return stat(path, { bigint: true }).catch(() => undefined);
}
