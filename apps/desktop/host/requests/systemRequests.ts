/*
 * Handles what a page wants of the system around it: opening web addresses, saving images, version
 * checks and the mobile web server. The port of that server lives in the settings and is read at
 * each start.
 */
import { isWebAddress } from '@tovrel/shared/desktop/pagePolicy.ts';
import type { SystemRequests } from '@tovrel/shared/desktop/system.ts';
import { isPort } from '@tovrel/shared/util/isPort.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import { OK, type RequestContext } from './Collaborators.ts';

/**
 * Leaves out each channel that begins with historyMigration:, so the type does not demand handlers
 * for them here.
 */
type Channel = Exclude<keyof SystemRequests, `historyMigration:${string}`>;

export function systemRequests(context: RequestContext): RequestHandlers<Channel> {
  const { shell, settings, imageAttachmentService, versionService, mobileWebServer } = context;
  return {
    async 'system:openExternal'(_page, url) {
      // Any other address is dropped without an error, and the request still succeeds.
      if (isWebAddress(url)) await shell.openExternal(url);
    },
    'system:saveImageAttachment': (_page, payload) => imageAttachmentService.saveImageAttachment(payload),
    'gateway:isSameMachine': () => ({ sameMachine: true }),
    'version:getState': () => versionService.getState(),
    'version:check': () => versionService.checkForUpdates(),
    'mobileWeb:getStatus': () => mobileWebServer.getStatus(),
    'mobileWeb:start': () => mobileWebServer.start(settings.getSettings().gateway.mobileWeb.port),
    'mobileWeb:stop': () => mobileWebServer.stop().then(() => OK),
    'mobileWeb:setPort'(_page, port) {
      // A running server has already been given its port, so a change is refused until it is
      // stopped.
      if (mobileWebServer.getStatus().running)
        throw new Error('Stop the mobile web server before changing its port');
      // A missing port, 0 or one that isPort rejects is saved as null, which clears an earlier
      // choice.
      settings.changeSettings({ gateway: { mobileWeb: { port: port && isPort(port) ? port : null } } });
      return OK;
    },
  };
}
