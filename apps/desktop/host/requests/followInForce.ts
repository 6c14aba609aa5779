import type { EditedFile } from '@tovrel/backend/util/disk/EditedFile.ts';
import type { EditedFileName, InForce } from '@tovrel/shared/settings/inForce.ts';
import type { RequestContext } from './Collaborators.ts';

/** Tells every window what the host applies, whenever that has changed; answers how to ask for it. */
export function followInForce(context: RequestContext): () => Promise<InForce> {
  const { shell, gatewayControl, commandPolicyService, accessTokenService } = context;
  const files: Record<EditedFileName, EditedFile> = {
    commandPolicy: commandPolicyService.file,
    mcpServers: context.mcpToolService.file,
    accessTokens: accessTokenService.file,
    customThemes: context.themeConfigStore.file,
  };
  const report = (): InForce => {
    const { running, access, port } = gatewayControl.getState();
    const found = Object.entries(files).map(([name, { unreadable }]) => [name, unreadable]);
    return { unreadable: Object.fromEntries(found), gateway: { running, access, port } };
  };
  const tell = () => shell.broadcast('settings:inForceUpdated', report());
  for (const { changed } of [...Object.values(files), gatewayControl]) changed.add(tell);
  return async () => {
    // These two count as they stand at every use, so they are looked at anew; the others as they were last loaded.
    await Promise.allSettled([commandPolicyService.getLists(), accessTokenService.listTokens()]);
    return report();
  };
}
