import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { temporaryDirectory } from './temporaryDirectory.ts';

/** The files of a directory by their paths, with their content; a path that ends in a slash is a directory. */
export type Tree = Record<string, string>;

export function writeTree(directory: string, tree: Tree): void {
  mkdirSync(directory, { recursive: true });
  for (const [path, content] of Object.entries(tree)) {
    const target = join(directory, path);
    mkdirSync(path.endsWith('/') ? target : dirname(target), { recursive: true });
    if (!path.endsWith('/')) writeFileSync(target, content, 'latin1');
  }
}

export function readTree(directory: string): Tree {
  const entries = readdirSync(directory, { recursive: true, withFileTypes: true }).map((entry) => {
    const path = join(entry.parentPath, entry.name);
    const name = path.slice(directory.length + 1);
    return entry.isDirectory() ? [`${name}/`, ''] : [name, readFileSync(path, 'latin1')];
  });
  return Object.fromEntries(entries);
}

/** A source and a target directory with content. */
export function makePlaces(t: TestContext, source: Tree, target: Tree = {}): { from: string; to: string } {
  const directory = temporaryDirectory(t);
  const places = { from: join(directory, 'from'), to: join(directory, 'to') };
  writeTree(places.from, source);
  writeTree(places.to, target);
  return places;
}
