import { chmodSync, mkdirSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { renameOverSync } from './renameOver.ts';
import { syncDirectory, syncDirectorySync } from './syncDirectory.ts';

const log = logger('replaceFile');

export interface ReplaceFileOptions {
  /** The access rights that the file shall have from now on. */
  mode?: number;
}

interface Draft {
  readonly path: string;
  readonly target: string;
  readonly mode: number | undefined;
}

/** What a file is to hold as soon as the disk has taken in what was written before. */
interface Awaited {
  text: string;
  options: ReplaceFileOptions;
  draft?: Draft;
  written?: Promise<void>;
}

const awaited = new Map<string, Awaited>();
let drafts = 0;

/**
 * Puts `text` in place of the file's content, creating its directory when missing. A reader, and whoever comes after
 * a crash, a full disk or a power failure, finds either the old or the new text, whole, and from now on the new one. Links
 * stay as they are, and so do the access rights unless others are given.
 *
 * Nothing else happens meanwhile, which a slow disk makes a matter of tenths of a second.
 */
export function replaceFileSync(path: string, text: string, options: ReplaceFileOptions = {}): void {
  awaited.delete(path);
  const draft = draftOf(path, options);
  try {
    writeFileSync(draft.path, text, { flush: true, mode: draft.mode });
    putInPlace(draft);
  } catch (error) {
    rmSync(draft.path, { force: true });
    throw error;
  }
  syncDirectorySync(dirname(draft.target));
}

/**
 * The same for what changes often, while others wait for this process. Resolves when the text, or a later one, is on the
 * disk; what the disk has not taken in when the process ends is written then.
 */
export function replaceFileSoon(path: string, text: string, options: ReplaceFileOptions = {}): Promise<void> {
  const latest = awaited.get(path) ?? { text, options };
  Object.assign(latest, { text, options });
  awaited.set(path, latest);
  latest.written ??= follow(path, latest);
  return latest.written;
}

async function follow(path: string, latest: Awaited): Promise<void> {
  try {
    for (let written: string | undefined; awaited.get(path) === latest && written !== latest.text; ) {
      written = latest.text;
      await replaceUnlessOutdated(path, latest);
    }
  } finally {
    if (awaited.get(path) === latest) awaited.delete(path);
  }
}

async function replaceUnlessOutdated(path: string, latest: Awaited): Promise<void> {
  const draft = draftOf(path, latest.options);
  latest.draft = draft;
  try {
    await writeFile(draft.path, latest.text, { flush: true, mode: draft.mode });
    // Somebody who could not wait may have written a later text.
    if (awaited.get(path) === latest) putInPlace(draft);
  } finally {
    rmSync(draft.path, { force: true });
  }
  await syncDirectory(dirname(draft.target));
}

process.on('exit', () => {
  for (const [path, { text, options, draft }] of awaited) {
    log.attempt(`Writing ${path}`, undefined, () => replaceFileSync(path, text, options));
    if (draft) rmSync(draft.path, { force: true });
  }
});

function draftOf(path: string, options: ReplaceFileOptions): Draft {
  mkdirSync(dirname(path), { recursive: true });
  const replaced = statSync(path, { throwIfNoEntry: false });
  const target = replaced ? realpathSync(path) : path;
  return {
    path: `${target}.tmp-${process.pid}-${++drafts}`,
    target,
    mode: options.mode ?? replaced?.mode,
  };
}

function putInPlace({ path, target, mode }: Draft): void {
  // The process's mask may have taken rights away.
  if (mode !== undefined) chmodSync(path, mode);
  renameOverSync(path, target);
}
