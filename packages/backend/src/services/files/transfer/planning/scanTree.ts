import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { forEachUntilFailure } from '../../../../util/async/forEachUntilFailure.ts';
import { present } from '../../../../util/present.ts';
import type { FileStat } from '../../../terminal/TerminalBackend.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import { basenamePathForOs } from '../../osPaths.ts';
import { resolveFileSize } from '../../resolveFileSize.ts';
import type { TransferCancellation } from '../transferCancellation.ts';
import { REQUESTS_AT_ONCE, type TransferSide } from '../transferSides.ts';
import { listEntries } from './listEntries.ts';

/** One entry of a source tree as the scan found it. */
export interface TransferNode {
  sourcePath: string;
  name: string;
  isDirectory: boolean;
  /** Bytes of the file, or of all files below the directory. */
  size: number;
  fileCount: number;
  children: TransferNode[];
  /** The access rights; those of a Windows machine mean nothing elsewhere and are left out. */
  mode?: number;
  /** Known of files below a directory, and of a file that is to be moved. */
  modifiedAt?: string;
  /** Known of a root that is to be moved: a link goes without what it leads to. */
  isLink?: boolean;
}

export interface ScannedTree {
  root: TransferNode;
  /** Entries below the root that lead to no file of their own: links to directories or to nothing, pipes, devices, garbled names. */
  omittedPaths: string[];
}

export interface ScanOptions {
  terminals: TerminalService;
  source: TransferSide;
  cancellation: TransferCancellation;
  /** Whether an entry of this name can stand as one entry in the target directory. */
  isValidName: (name: string) => boolean;
  /** Finds the entry that a root itself is; only moves need to know. */
  findEntry?: (path: string) => Promise<FileSystemEntry>;
}

/** Lists a tree with the sizes of its files. Links to files count as those files. */
export async function buildTransferNode(path: string, options: ScanOptions): Promise<ScannedTree> {
  const { terminals, source, cancellation } = options;
  const status = await cancellation.awaitWithCancellation(() => terminals.statFile(source.terminalId, path));
  if (!status.exists) throw new Error(`Source path not found: ${path}`);
  if (status.isSpecial) throw new Error(`${path} is a pipe or a device, not a file that can be copied.`);
  const mode = rightsOn(source, status.mode);
  const name = checkedName(basenamePathForOs(path, source.os), path, options);
  const entry = await cancellation.awaitWithCancellation(async () => options.findEntry?.(path));
  const { modifiedAt, isSymbolicLink: isLink } = entry ?? {};
  if (!status.isDirectory) {
    const size = status.size ?? (await resolveFileSize(terminals, source.terminalId, path, cancellation));
    return {
      root: present({ ...fileNode({ path, name, size, modifiedAt }), mode, isLink }),
      omittedPaths: [],
    };
  }

  const root: TransferNode = present({ ...directoryNode({ path, name }), mode, isLink });
  const directories = [root];
  const omittedPaths: string[] = [];
  for (let level = [root]; level.length > 0; ) {
    await forEachUntilFailure(level, REQUESTS_AT_ONCE, async (directory) => {
      directory.children = await listChildren(directory.sourcePath, options, omittedPaths);
    });
    level = level.flatMap(({ children }) => children.filter((child) => child.isDirectory));
    for (const directory of level) directories.push(directory);
  }
  // Each directory stands behind the one that holds it.
  for (const directory of directories.reverse()) {
    for (const child of directory.children) {
      directory.size += child.size;
      directory.fileCount += child.fileCount;
    }
  }
  return { root, omittedPaths };
}

async function listChildren(
  directory: string,
  options: ScanOptions,
  omittedPaths: string[],
): Promise<TransferNode[]> {
  const { terminals, source, cancellation } = options;
  const entries = await cancellation.awaitWithCancellation(() =>
    listEntries(terminals, source.terminalId, directory),
  );
  for (const entry of entries) checkedName(entry.name, entry.path, options);

  const looked = new Map<FileSystemEntry, FileStat>();
  await forEachUntilFailure(entries.filter(isDoubtful), REQUESTS_AT_ONCE, async (entry) => {
    const status = await cancellation.awaitWithCancellation(() =>
      terminals.statFile(source.terminalId, entry.path).catch((error: NodeJS.ErrnoException) => {
        // A link to itself, or one that leads through a file.
        if (error.code !== 'ELOOP' && error.code !== 'ENOTDIR') throw error;
      }),
    );
    if (status?.exists && !status.isSpecial && status.isDirectory === entry.isDirectory)
      looked.set(entry, status);
    else omittedPaths.push(entry.path);
  });
  return entries
    .filter((entry) => !isDoubtful(entry) || looked.has(entry))
    .map((entry) => {
      const { size = 0, mode } = looked.get(entry) ?? {
        size: entry.size,
        mode: entry.mode ? Number.parseInt(entry.mode, 8) : undefined,
      };
      const node = entry.isDirectory ? directoryNode(entry) : fileNode({ ...entry, size });
      return present({ ...node, mode: rightsOn(source, mode) });
    });
}

function rightsOn({ os }: TransferSide, mode: number | undefined): number | undefined {
  return os === 'windows' ? undefined : mode;
}

/** A link, a pipe or device, an entry whose status could not be read, or one whose name is not UTF-8, so that its path leads nowhere. */
function isDoubtful({ isSymbolicLink, isSpecial, modifiedAt, name }: FileSystemEntry): boolean {
  return isSymbolicLink || isSpecial || modifiedAt === undefined || name.includes('\ufffd');
}

function checkedName(name: string, path: string, { isValidName }: ScanOptions): string {
  if (!isValidName(name)) throw new Error(`Invalid source path: ${path}`);
  return name;
}

function fileNode({
  path,
  name,
  size,
  modifiedAt,
}: Pick<FileSystemEntry, 'path' | 'name' | 'size' | 'modifiedAt'>): TransferNode {
  return {
    sourcePath: path,
    name,
    isDirectory: false,
    size: size > 0 ? size : 0,
    fileCount: 1,
    children: [],
    ...(modifiedAt !== undefined && { modifiedAt }),
  };
}

function directoryNode({ path, name }: Pick<FileSystemEntry, 'path' | 'name'>): TransferNode {
  return { sourcePath: path, name, isDirectory: true, size: 0, fileCount: 0, children: [] };
}
