import { setTimeout as delay } from 'node:timers/promises';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { DesktopHost } from './DesktopHost.ts';

const log = logger('Main');

/** How long one step may take; the application quits whatever hangs. */
const STEP_LIMIT_MS = 5000;

/**
 * Lets the closing of the last window, and the signals that ask for an end, end the host in order. Answers a function
 * that tells whether that has begun.
 */
export function arrangeShutdown(host: DesktopHost): () => boolean {
  const { shell } = host;
  let isEnding = false;
  let hasBegun = false;
  const begin = () => {
    isEnding = true;
    if (hasBegun) return;
    hasBegun = true;
    void onWindowAllClosed(host);
  };
  shell.allWindowsClosed.add(begin);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    // The windows save their last state as they close.
    process.on(signal, () => {
      isEnding = true;
      void step('close the windows', () => host.windows.closeAll()).then(begin);
    });
  }
  // Nothing runs after this, so no timer ever meets a closed store.
  shell.quitting.add(() => {
    try {
      host.services?.resources.dispose();
    } catch (error) {
      log.error('Failed to close history store:', error);
    }
  });
  return () => isEnding;
}

/** Tabs are not closed one by one: their state file keeps them for the next start. */
async function onWindowAllClosed(host: DesktopHost): Promise<never> {
  // A list of tabs that is half restored must not replace the whole one.
  if (host.services) await step('finish starting', () => host.barrier.settled);
  const { services, openChats, unsavedTexts, automation, gatewayControl, mobileWebServer } = host;
  services?.terminalService.flushPersistedState();
  await step('stop the running playbooks and tasks', () => automation?.stop());
  await step('stop the running agent runs', () => services?.gatewayService.shutdown());
  await step('store the open chats', () => openChats?.save());
  await step('store the unsaved texts', () => unsavedTexts?.save());
  await step('stop the running file transfers', () => services?.fileTransferService.cancelAll());
  await step('stop websocket gateway server', () => gatewayControl?.stop());
  await step('stop mobile web server', () => mobileWebServer?.stop());
  await step('flush UI history state', () => services?.uiHistoryService.flush());
  await step('stop the MCP servers', () => services?.mcpToolService.stopAll());
  return host.shell.quit();
}

async function step(task: string, work: () => unknown): Promise<void> {
  try {
    await Promise.race([work(), delay(STEP_LIMIT_MS)]);
  } catch (error) {
    log.error(`Failed to ${task}:`, error);
  }
}
