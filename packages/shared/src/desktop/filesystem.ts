/*
 * Types the file work that a window's page asks of the desktop host, and ties it to members of the
 * bridge object. In the request interface a key is a channel, its parameters are the arguments and
 * its return type is the answer; channels.ts takes these out with Parameters and ReturnType, and
 * the bridge wraps the answer in a promise. Changes and progress reach the page as pushes instead.
 * Apart from the channel table at the end, there are only types here.
 */
import type {
  Base64FileReadResult,
  DirectoryListing,
  FileByteLimit,
  TextFileEncoding,
  TextFileReadResult,
} from '../terminals/files.ts';
import type {
  DirectTransferOptions,
  FileTransferListOptions,
  FileTransferProgress,
  FileTransferRequest,
  FileTransferResult,
  FileTransferTaskSnapshot,
} from '../terminals/fileTransfers.ts';

/**
 * Adds to the bare progress which transfer it belongs to and what goes where, so that a page can
 * place a push without having kept the request.
 */
export interface EntryTransferProgress extends FileTransferProgress {
  transferId: string;
  sourceTerminalId: string;
  targetTerminalId: string;
  targetDirPath: string;
  sourcePaths: string[];
}

export interface FilesystemRequests {
  'filesystem:list'(terminalId: string, dirPath?: string): DirectoryListing;
  'filesystem:readTextFile'(
    terminalId: string,
    filePath: string,
    options?: FileByteLimit,
  ): TextFileReadResult;
  'filesystem:readFileBase64'(
    terminalId: string,
    filePath: string,
    options?: FileByteLimit,
  ): Base64FileReadResult;
  /** With a checksum it fails when the text that the file holds by now has another one. */
  'filesystem:writeTextFile'(
    terminalId: string,
    filePath: string,
    content: string,
    fileEncoding?: TextFileEncoding,
    replacedChecksum?: number,
  ): { ok: true };
  'filesystem:writeFileBase64'(
    terminalId: string,
    filePath: string,
    contentBase64: string,
    options?: FileByteLimit,
  ): { ok: true };
  'filesystem:transferEntries'(
    sourceTerminalId: string,
    sourcePaths: string[],
    targetTerminalId: string,
    targetDirPath: string,
    options?: DirectTransferOptions,
  ): FileTransferResult;
  /** Ends a transfer of "filesystem:transferEntries". */
  'filesystem:cancelTransfer'(transferId: string): { ok: boolean };
  'filesystem:startTransfer'(request: FileTransferRequest): FileTransferTaskSnapshot;
  'filesystem:getTransfer'(transferId: string): FileTransferTaskSnapshot | null;
  'filesystem:listTransfers'(options?: FileTransferListOptions): FileTransferTaskSnapshot[];
  /** Ends a task of "filesystem:startTransfer"; null when there is none or it has ended. */
  'filesystem:cancelTransferTask'(transferId: string): FileTransferTaskSnapshot | null;
  'filesystem:createDirectory'(terminalId: string, dirPath: string): { ok: true };
  'filesystem:createFile'(terminalId: string, filePath: string): { ok: true };
  'filesystem:deletePath'(
    terminalId: string,
    targetPath: string,
    options?: { recursive?: boolean },
  ): { ok: true };
  'filesystem:renamePath'(terminalId: string, sourcePath: string, targetPath: string): { ok: true };
}

/** An entry that has another path now; for a directory, everything below it has moved along. */
export interface PathRename {
  /**
   * One id serves both paths, as a rename stays within one terminal.
   */
  terminalId: string;
  /**
   * Whoever holds a path below a renamed directory has to swap its beginning: once /srv/a has
   * become /srv/b, /srv/a/x.txt is /srv/b/x.txt.
   */
  sourcePath: string;
  targetPath: string;
}

/** A file has other content now. */
export interface FileWrite {
  /**
   * The new content is not sent along, so whoever shows the file has to read it again.
   */
  terminalId: string;
  filePath: string;
}

export interface FilesystemPushes {
  'filesystem:fileWritten': FileWrite;
  'filesystem:pathRenamed': PathRename;
  'filesystem:transferProgress': EntryTransferProgress;
}

/**
 * The const assertion keeps the channel names as literal types; widened to string, they would fail
 * the check in channels.ts and tell the bridge nothing of arguments and answers. The two
 * transferTask channels are not among the pushes above, so another interface that PagePushes
 * extends has to declare them.
 */
export const FILESYSTEM_GROUPS = {
  filesystem: {
    list: 'filesystem:list',
    readTextFile: 'filesystem:readTextFile',
    readFileBase64: 'filesystem:readFileBase64',
    writeTextFile: 'filesystem:writeTextFile',
    writeFileBase64: 'filesystem:writeFileBase64',
    transferEntries: 'filesystem:transferEntries',
    cancelTransfer: 'filesystem:cancelTransfer',
    startTransfer: 'filesystem:startTransfer',
    getTransfer: 'filesystem:getTransfer',
    listTransfers: 'filesystem:listTransfers',
    cancelTransferTask: 'filesystem:cancelTransferTask',
    createDirectory: 'filesystem:createDirectory',
    createFile: 'filesystem:createFile',
    deletePath: 'filesystem:deletePath',
    renamePath: 'filesystem:renamePath',
    onFileWritten: 'filesystem:fileWritten',
    onPathRenamed: 'filesystem:pathRenamed',
    onTransferProgress: 'filesystem:transferProgress',
    onTransferTaskUpdated: 'filesystem:transferTaskUpdated',
    onTransferTaskRemoved: 'filesystem:transferTaskRemoved',
  },
} as const;
