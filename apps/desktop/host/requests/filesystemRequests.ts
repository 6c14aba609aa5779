/*
 * Answers the file requests of a page from three sources: the file system service for single
 * operations, an EntryTransfers object for transfers run on behalf of a page, and the transfer
 * service for tasks that are started, listed and cancelled by id. The two kinds of transfer have
 * separate cancel channels, and an id goes only to the side that its channel names.
 */
import type { FilesystemRequests } from '@tovrel/shared/desktop/filesystem.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import { OK, type RequestContext } from './Collaborators.ts';
import { EntryTransfers } from './EntryTransfers.ts';

export function filesystemRequests({
  fileSystemService: files,
  fileTransferService: tasks,
}: RequestContext): RequestHandlers<keyof FilesystemRequests> {
  // One instance serves both running and cancelling, since a cancel brings nothing but the id and
  // has to reach the object that was asked to run the transfer.
  const transfers = new EntryTransfers(files);
  // Turns work without a result into an OK answer once it has finished; a rejection passes through
  // unchanged, so a failed write is never confirmed.
  const confirm = (work: Promise<void>) => work.then(() => OK);
  return {
    'filesystem:list': (_page, ...args) => files.listDirectory(...args),
    'filesystem:readTextFile': (_page, ...args) => files.readTextFile(...args),
    'filesystem:readFileBase64': (_page, ...args) => files.readFileBase64(...args),
    'filesystem:writeTextFile': (_page, ...args) => confirm(files.writeTextFile(...args)),
    'filesystem:writeFileBase64': (_page, ...args) => confirm(files.writeFileBase64(...args)),
    'filesystem:createDirectory': (_page, ...args) => confirm(files.createDirectory(...args)),
    'filesystem:createFile': (_page, ...args) => confirm(files.createFile(...args)),
    'filesystem:deletePath': (_page, ...args) => confirm(files.deletePath(...args)),
    'filesystem:renamePath': (_page, ...args) => confirm(files.renamePath(...args)),
    'filesystem:transferEntries': (...args) => transfers.run(...args),
    'filesystem:cancelTransfer': (_page, transferId) => ({ ok: transfers.cancel(transferId) }),
    'filesystem:startTransfer': (_page, request) => tasks.startTransfer(request),
    'filesystem:getTransfer': (_page, transferId) => tasks.getTransfer(transferId),
    'filesystem:listTransfers': (_page, options) => tasks.listTransfers(options),
    'filesystem:cancelTransferTask': (_page, transferId) => tasks.cancelTransfer(transferId),
  };
}
