/*
 * Joins two services into one filesystem bridge. Direct operations on files and directories go to
 * the file service, while transfers, which are started and then looked up or cancelled by id, go
 * to the transfer service. Calls are handed over with no check added here, and results and errors
 * come back as the service gives them.
 */
import type { FileSystemService } from '../../files/FileSystemService.ts';
import type { FileTransferService } from '../../files/FileTransferService.ts';
import type { FilesystemBridge } from './serviceBridges.ts';

export function createFilesystemBridge(
  files: FileSystemService,
  transfers: FileTransferService,
): FilesystemBridge {
  return {
    // The rest arguments take their types from FilesystemBridge, so a changed signature shows up
    // at compile time.
    listDirectory: (...args) => files.listDirectory(...args),
    readTextFile: (...args) => files.readTextFile(...args),
    readFileBase64: (...args) => files.readFileBase64(...args),
    writeTextFile: (...args) => files.writeTextFile(...args),
    writeFileBase64: (...args) => files.writeFileBase64(...args),
    transferEntries: (...args) => files.transferEntries(...args),
    createDirectory: (...args) => files.createDirectory(...args),
    createFile: (...args) => files.createFile(...args),
    deletePath: (...args) => files.deletePath(...args),
    renamePath: (...args) => files.renamePath(...args),
    startTransfer: (request) => transfers.startTransfer(request),
    getTransfer: (transferId) => transfers.getTransfer(transferId),
    listTransfers: (filter) => transfers.listTransfers(filter),
    cancelTransfer: (transferId) => transfers.cancelTransfer(transferId),
  };
}
