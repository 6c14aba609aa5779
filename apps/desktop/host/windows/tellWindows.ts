/*
 * Subscribes to the chat and file services and passes their events on to the windows as
 * broadcasts. Chat events go out once as they are, while a file event is repeated for each
 * displayed tab with the same file system identity.
 */
import type { Services } from '@tovrel/backend/runtimes/buildServices.ts';
import type { DesktopShell } from '../shell/DesktopShell.ts';

/** Tells every window how chats and files have changed, whoever changed them. */
export function tellWindows(shell: DesktopShell, services: Services): void {
  const { gatewayService, fileSystemService, terminalService } = services;
  gatewayService.sessionRenamed.add((sessionId, title) =>
    shell.broadcast('agent:sessionRenamed', { sessionId, title }),
  );
  gatewayService.sessionsDeleted.add((sessionIds) =>
    shell.broadcast('agent:sessionsDeleted', { sessionIds }),
  );

  // A window may show the file through another tab of the machine.
  const tabsBeside = (terminalId: string) => {
    const machine = terminalService.getFileSystemIdentity(terminalId);
    const tabs = terminalService.getDisplayTerminals().map(({ id }) => id);
    // The tab where the change happened is matched too, provided it is still displayed.
    return tabs.filter((id) => terminalService.getFileSystemIdentity(id) === machine);
  };
  fileSystemService.pathRenamed.add(({ terminalId, ...paths }) => {
    // A message names a single tab, so three tabs on one machine make three broadcasts.
    for (const id of tabsBeside(terminalId))
      shell.broadcast('filesystem:pathRenamed', { terminalId: id, ...paths });
  });
  terminalService.onFileWritten(({ terminalId, filePath }) => {
    for (const id of tabsBeside(terminalId))
      shell.broadcast('filesystem:fileWritten', { terminalId: id, filePath });
  });
}
