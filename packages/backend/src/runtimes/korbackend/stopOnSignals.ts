import { setTimeout as delay } from 'node:timers/promises';
import { isatty } from 'node:tty';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { WebSocketGatewayControlService } from '../../services/Gateway/websocket/WebSocketGatewayControlService.ts';
import { endProcess } from '../../util/processes/endProcess.ts';
import type { Automation } from '../attachAutomation.ts';
import type { Services } from '../buildServices.ts';

const log = logger('korbackend');

/** How long running agent runs may take to stop and save their conversations. */
const SAVE_LIMIT_MS = 5000;

/**
 * Lets SIGINT, SIGTERM and the end of its terminal end the server in order; a second signal joins the stop in progress.
 */
export function stopOnSignals(
  services: Services,
  gatewayControl: WebSocketGatewayControlService,
  automation: Automation,
): void {
  let isStopping = false;
  const stop = (signal: NodeJS.Signals) => {
    log.info(`Received ${signal}, shutting down...`);
    if (isStopping) return;
    isStopping = true;
    void shutdown(services, gatewayControl, automation);
  };
  process.on('SIGINT', stop);
  process.on('SIGTERM', stop);
  // Node.js undoes what nohup has done, so a server without a terminal ignores hangups by itself.
  process.on('SIGHUP', isatty(0) ? stop : () => {});
}

async function shutdown(
  { gatewayService, fileTransferService, terminalService, mcpToolService }: Services,
  gatewayControl: WebSocketGatewayControlService,
  automation: Automation,
): Promise<void> {
  await Promise.race([
    Promise.all([automation.stop(), gatewayService.shutdown(), fileTransferService.cancelAll()]).catch(
      (error) => {
        log.warn('Failed to stop the running agent runs cleanly:', error);
      },
    ),
    delay(SAVE_LIMIT_MS),
  ]);
  await gatewayControl.stop().catch((error) => {
    log.warn('Failed to stop websocket adapter cleanly:', error);
  });
  for (const { id } of terminalService.getDisplayTerminals()) {
    try {
      terminalService.kill(id);
    } catch (error) {
      log.warn(`Failed to close terminal ${id}:`, error);
    }
  }
  await mcpToolService.stopAll().catch((error) => {
    log.warn('Failed to stop the MCP servers cleanly:', error);
  });
  endProcess(0);
}
