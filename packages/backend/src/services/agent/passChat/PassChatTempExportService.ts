import { createHash } from 'node:crypto';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { OWNER_ONLY } from '../../../util/disk/OWNER_ONLY.ts';
import { writeWholeFile } from '../../../util/disk/writeWholeFile.ts';

const DEFAULT_FOLDER = 'korvash-pass-chats';
const DEFAULT_MAX_FILES = 50;
const PREFIX = 'pass-chat_';
const SUFFIX = '.md';
const HASH_LENGTH = 12;
const OWNER_ONLY_DIRECTORY = 0o700;

const MANAGED_NAME = /^pass-chat_[0-9a-f]{12}\.md$/;
const MANAGED_NAME_OF_SESSION = /^pass-chat_[0-9a-f]{12}_[0-9a-f]{12}\.md$/;

export interface PassChatTempExportOptions {
  /** Without it, a folder in the system's temporary directory. */
  baseDir?: string;
  /** The newest files that stay; null keeps all. */
  maxFiles?: number | null;
  /** Puts the session into the file names, so that its exports can be told from others and go with it. */
  groupBySession?: boolean;
}

export interface PassChatExportInput {
  sessionId: string;
  title: string;
  markdown: string;
}

/**
 * Writes conversations as Markdown files whose paths a model is told. Such a path may come back in any text, so nothing
 * is read or deleted but regular files with a name of this service, directly in its directory.
 */
export class PassChatTempExportService {
  readonly #isInSharedPlace: boolean;
  #directory: string;
  readonly #maxFiles: number | null;
  readonly #groupBySession: boolean;

  constructor({
    baseDir,
    maxFiles = DEFAULT_MAX_FILES,
    groupBySession = false,
  }: PassChatTempExportOptions = {}) {
    this.#isInSharedPlace = baseDir === undefined;
    this.#directory = resolve(baseDir ?? join(tmpdir(), DEFAULT_FOLDER));
    const isLimit = maxFiles === null || (Number.isInteger(maxFiles) && maxFiles > 0);
    this.#maxFiles = isLimit ? maxFiles : DEFAULT_MAX_FILES;
    this.#groupBySession = groupBySession;
  }

  /** Answers the file's path. The same export lands in the same file. */
  async exportMarkdown(input: PassChatExportInput): Promise<string> {
    this.#prepareDirectory();
    const path = this.buildFilePath(input);
    await writeWholeFile(path, input.markdown, OWNER_ONLY);
    this.#cleanupIfNeeded(path);
    return path;
  }

  exportMarkdownSync(input: PassChatExportInput): string {
    this.#prepareDirectory();
    const path = this.buildFilePath(input);
    // A new file neither follows a link of that name nor inherits the rights of an older one.
    rmSync(path, { force: true });
    writeFileSync(path, input.markdown, { mode: OWNER_ONLY, flag: 'wx' });
    this.#cleanupIfNeeded(path);
    return path;
  }

  buildFilePath({ sessionId, title, markdown }: PassChatExportInput): string {
    const contentHash = hashText(`${sessionId}\n${title}\n${markdown}`);
    const prefix = this.#groupBySession ? prefixOfSession(sessionId) : PREFIX;
    return join(this.#directory, `${prefix}${contentHash}${SUFFIX}`);
  }

  /** The absolute path of an export, of that session when one is given; undefined for any other path. */
  resolveManagedExportPath(path: string, sessionId?: string): string | undefined {
    const absolute = resolve(path);
    if (dirname(absolute) !== this.#directory) return undefined;
    const name = basename(absolute);
    if (!(this.#groupBySession ? MANAGED_NAME_OF_SESSION : MANAGED_NAME).test(name)) return undefined;
    if (sessionId === undefined) return absolute;
    return this.#groupBySession && name.startsWith(prefixOfSession(sessionId)) ? absolute : undefined;
  }

  readManagedMarkdownSync(path: string, sessionId?: string): string | undefined {
    const managed = this.resolveManagedExportPath(path, sessionId);
    try {
      return managed && lstatSync(managed).isFile() ? readFileSync(managed, 'utf8') : undefined;
    } catch {
      return undefined;
    }
  }

  deleteManagedExportPath(path: string, sessionId?: string): void {
    const managed = this.resolveManagedExportPath(path, sessionId);
    if (managed) removeQuietly(managed);
  }

  /** Deletes the exports of a session; without grouping nobody knows which they are. */
  deleteExportsForSession(sessionId: string): void {
    if (!this.#groupBySession) return;
    this.#claimDirectory();
    for (const path of this.#listExports(prefixOfSession(sessionId))) removeQuietly(path);
  }

  /** Passes the exports of all sessions through `change`, or those of one. */
  rewriteExports(change: (markdown: string) => string, sessionId?: string): void {
    this.#claimDirectory();
    for (const path of this.#listExports(sessionId === undefined ? PREFIX : prefixOfSession(sessionId))) {
      const markdown = readFileSync(path, 'utf8');
      const rewritten = change(markdown);
      if (rewritten !== markdown) writeFileSync(path, rewritten);
    }
  }

  #claimDirectory(): void {
    if (this.#isInSharedPlace) this.#directory = claimDirectory(this.#directory);
  }

  #prepareDirectory(): void {
    this.#claimDirectory();
    mkdirSync(this.#directory, { recursive: true, mode: OWNER_ONLY_DIRECTORY });
    try {
      chmodSync(this.#directory, OWNER_ONLY_DIRECTORY);
    } catch {
      // Some file systems have no such rights; the export is still wanted.
    }
  }

  #listExports(prefix: string): string[] {
    try {
      return readdirSync(this.#directory, { withFileTypes: true })
        .filter((entry) => entry.isFile() && entry.name.startsWith(prefix) && entry.name.endsWith(SUFFIX))
        .map(({ name }) => join(this.#directory, name));
    } catch {
      return [];
    }
  }

  /** Deletes the oldest exports beyond the limit, never the one just written. */
  #cleanupIfNeeded(writtenPath: string): void {
    if (this.#maxFiles === null) return;
    const others = this.#listExports(PREFIX).filter((path) => path !== writtenPath);
    if (others.length < this.#maxFiles) return;
    const byAge = others
      .map((path) => ({ path, writtenAt: statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
      .sort((a, b) => b.writtenAt - a.writtenAt);
    for (const { path } of byAge.slice(this.#maxFiles - 1)) removeQuietly(path);
  }
}

/**
 * Everybody may write into the temporary directory, and the owner of a folder can exchange the files in it. Where another
 * user was first with the name, this one gets a folder beside it.
 */
function claimDirectory(path: string): string {
  const own = [path, `${path}-${process.getuid?.()}`].find(isOwnDirectory);
  if (own === undefined) throw new Error(`${path} belongs to another user.`);
  return own;
}

/** Makes the directory where there is nothing of that name. */
function isOwnDirectory(path: string): boolean {
  try {
    mkdirSync(path, { mode: OWNER_ONLY_DIRECTORY });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  const status = lstatSync(path);
  return status.isDirectory() && (process.getuid === undefined || status.uid === process.getuid());
}

function prefixOfSession(sessionId: string): string {
  return `${PREFIX}${hashText(sessionId)}_`;
}

function hashText(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, HASH_LENGTH);
}

/** A file that stays behind does no harm: it is cleaned up next time or read by nobody. */
function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {}
}
