import { setTimeout as delay } from 'node:timers/promises';
import type { WebSocketGatewayControlService } from '../../services/Gateway/websocket/WebSocketGatewayControlService.ts';
import type { KorBackendServices } from '../buildServices.ts';

/** How long running agent runs may take to stop and save their conversations. */
const SAVE_LIMIT_MS = 5000;

/** Lets SIGINT and SIGTERM end the server in order; a second signal joins the stop in progress. */
export function stopOnSignals(
  services: KorBackendServices,
  gatewayControl: WebSocketGatewayControlService,
): void {
  let isStopping = false;
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => {
      console.log(`[korbackend] Received ${signal}, shutting down...`);
      if (isStopping) return;
      isStopping = true;
      void shutdown(services, gatewayControl);
    });
  }
}

async function shutdown(
  { gatewayService, terminalService, mcpToolService }: KorBackendServices,
  gatewayControl: WebSocketGatewayControlService,
): Promise<void> {
  await Promise.race([
    gatewayService.shutdown().catch((error) => {
      console.warn('[korbackend] Failed to stop the running agent runs cleanly:', error);
    }),
    delay(SAVE_LIMIT_MS),
  ]);
  await gatewayControl.stop().catch((error) => {
    console.warn('[korbackend] Failed to stop websocket adapter cleanly:', error);
  });
  for (const { id } of terminalService.getDisplayTerminals()) {
    try {
      terminalService.kill(id);
    } catch (error) {
      console.warn(`[korbackend] Failed to close terminal ${id}:`, error);
    }
  }
  await mcpToolService.stopAll().catch((error) => {
    console.warn('[korbackend] Failed to stop the MCP servers cleanly:', error);
  });
  process.exit(0);
}
