import { chmodSync, mkdirSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { modeOfNewFile } from './closeToOthers.ts';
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

/** A file whose writer is at work. */
interface Follower {
  /** What the file is to hold in the end; absent once somebody has written a later text at once. */
  text?: string;
  options: ReplaceFileOptions;
  /** The draft on its way to the disk is older than what stands in the file. */
  isOvertaken: boolean;
  written?: Promise<void>;
}

/** The same for each process, so that none leaves a draft behind for good when it is killed. */
const FOLLOWER_DRAFT = 'soon';

const followers = new Map<string, Follower>();
let isProcessEnding = false;

/**
 * Puts `text` in place of the file's content, creating its directory when missing. A reader, and whoever comes after
 * a crash, a full disk or a power failure, finds either the old or the new text, whole, and from now on the new one. Links
 * stay as they are, and so do the access rights unless others are given; nobody else reads a new file. The whole process
 * waits for the disk meanwhile.
 */
export function replaceFileSync(path: string, text: string, options: ReplaceFileOptions = {}): void {
  const follower = followers.get(path);
  if (follower) Object.assign(follower, { text: undefined, isOvertaken: true });
  const draft = draftOf(path, options, `${process.pid}-${Date.now()}`);
  try {
    writeFileSync(draft.path, text, { flush: true, mode: draft.mode ?? modeOfNewFile(draft.path) });
    putInPlace(draft);
  } catch (error) {
    rmSync(draft.path, { force: true });
    throw error;
  }
  syncDirectorySync(dirname(draft.target));
}

/**
 * The same for what changes often, and holds nobody up. Resolves when the text, or a later one, is on the disk. What the
 * disk has not taken in when the process ends is written then.
 */
export async function replaceFileSoon(
  path: string,
  text: string,
  options: ReplaceFileOptions = {},
): Promise<void> {
  if (isProcessEnding) return replaceFileSync(path, text, options);
  const follower = followers.get(path) ?? { options, isOvertaken: false };
  followers.set(path, follower);
  Object.assign(follower, { text, options });
  follower.written ??= follow(path, follower);
  return follower.written;
}

/** What the file holds as soon as the disk has taken it in, where something is on its way. */
export function textOnItsWay(path: string): string | undefined {
  return followers.get(path)?.text;
}

async function follow(path: string, follower: Follower): Promise<void> {
  try {
    while (follower.text !== undefined) await writeLatest(path, follower);
  } finally {
    followers.delete(path);
  }
}

async function writeLatest(path: string, follower: Follower): Promise<void> {
  const { text, options } = follower;
  follower.isOvertaken = false;
  const draft = draftOf(path, options, FOLLOWER_DRAFT);
  try {
    await writeFile(draft.path, text!, { flush: true, mode: draft.mode ?? modeOfNewFile(draft.path) });
    if (!follower.isOvertaken) putInPlace(draft);
  } finally {
    rmSync(draft.path, { force: true });
  }
  await syncDirectory(dirname(draft.target));
  if (follower.text === text && !follower.isOvertaken) follower.text = undefined;
}

process.on('exit', () => {
  isProcessEnding = true;
  for (const [path, { text, options }] of followers) {
    log.attempt(`Writing ${path}`, undefined, () => {
      if (text !== undefined) replaceFileSync(path, text, options);
      rmSync(draftOf(path, options, FOLLOWER_DRAFT).path, { force: true });
    });
  }
});

function draftOf(path: string, options: ReplaceFileOptions, name: string): Draft {
  mkdirSync(dirname(path), { recursive: true });
  const replaced = statSync(path, { throwIfNoEntry: false });
  const target = replaced ? realpathSync(path) : path;
  return { path: `${target}.tmp-${name}`, target, mode: options.mode ?? replaced?.mode };
}

function putInPlace({ path, target, mode }: Draft): void {
  // The process's mask may have taken rights away.
  if (mode !== undefined) chmodSync(path, mode);
  renameOverSync(path, target);
}
