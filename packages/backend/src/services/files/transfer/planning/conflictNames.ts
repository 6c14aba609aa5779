import { extname } from 'node:path';
import { CONFLICT_STRATEGIES, type ConflictStrategy } from '@tovrel/shared/terminals/fileTransfers.ts';

const DUPLICATE_NAME_SEARCH_LIMIT = 10_000;

/** What file systems take, in UTF-8. */
const MAX_NAME_BYTES = 255;

/** What is longer belongs to the name itself. */
const MAX_EXTENSION_BYTES = 100;

/** From here on an index could grow past the whole numbers that can be told apart. */
const MAX_SAFE_DUPLICATE_START_INDEX = Number.MAX_SAFE_INTEGER - DUPLICATE_NAME_SEARCH_LIMIT;

export function resolveConflictStrategy(strategy: unknown, overwrite: unknown): ConflictStrategy {
  const known = CONFLICT_STRATEGIES.find((name) => name === strategy);
  return known ?? (overwrite === true ? 'overwrite' : 'error');
}

export interface DuplicateNameParts {
  baseName: string;
  extension: string;
  nextIndex: number;
}

/** Takes a name apart so that the next number of its row can be put in. */
export function parseDuplicateName(name: string): DuplicateNameParts {
  const suffix = extname(name);
  const extension = Buffer.byteLength(suffix) <= MAX_EXTENSION_BYTES ? suffix : '';
  const stem = name.slice(0, name.length - extension.length);
  const numbered = /^(.+) \((\d+)\)$/s.exec(stem);
  if (!numbered) return { baseName: stem, extension, nextIndex: 1 };
  const index = Number(numbered[2]);
  const isUsable = index >= 1 && index < MAX_SAFE_DUPLICATE_START_INDEX;
  return { baseName: numbered[1]!, extension, nextIndex: isUsable ? index + 1 : 1 };
}

/** The name of an entry, then those under which it may stand beside others of its name. */
export function* namesToTry(name: string): Generator<string> {
  yield name;
  const { baseName, extension, nextIndex } = parseDuplicateName(name);
  for (let index = nextIndex; index < nextIndex + DUPLICATE_NAME_SEARCH_LIMIT; index++) {
    yield joinName(baseName, ` (${index})${extension}`);
  }
}

/** A name that would be too long loses whole characters before its ending. */
function joinName(baseName: string, ending: string): string {
  const room = new Uint8Array(MAX_NAME_BYTES - Buffer.byteLength(ending));
  return baseName.slice(0, new TextEncoder().encodeInto(baseName, room).read) + ending;
}
