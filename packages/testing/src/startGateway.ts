import type { TestContext } from 'node:test';
import { createNodeSettingsBackups } from '@tovrel/backend/adapters/node/nodeSettingsBackups.ts';
import { buildServices } from '@tovrel/backend/runtimes/buildServices.ts';
import { createServiceBridges } from '@tovrel/backend/services/Gateway/bridges/createServiceBridges.ts';
import type { ServiceBridges } from '@tovrel/backend/services/Gateway/bridges/serviceBridges.ts';
import { createRequestExecutor } from '@tovrel/backend/services/Gateway/methods/createRequestExecutor.ts';
import { makeRestCatchAllHandler } from '@tovrel/backend/services/Gateway/rest/restOverlay.ts';
import { WebSocketGatewayAdapter } from '@tovrel/backend/services/Gateway/websocket/WebSocketGatewayAdapter.ts';
import { GatewayClient } from './GatewayClient.ts';
import { temporaryDirectory } from './temporaryDirectory.ts';

const quietLogger = { info: () => {}, warn: () => {}, error: () => {} };

/** A headless server's services behind a free port of this process; `otherBridges` take the place of their own. */
export async function startGateway(t: TestContext, otherBridges: ServiceBridges = {}) {
  const directory = temporaryDirectory(t);
  process.env.KORVASH_STORE_DIR = directory;
  process.env.HOME = directory;
  const services = buildServices(directory);
  const { agentService, gatewayService, historyStore, settingsService, terminalService, uiHistoryService } =
    services;
  const settingsBackups = createNodeSettingsBackups(settingsService, (settings) =>
    agentService.updateSettings(settings),
  );
  const bridges = { ...createServiceBridges({ ...services, settingsBackups }), ...otherBridges };
  const adapter = new WebSocketGatewayAdapter(gatewayService, {
    host: '127.0.0.1',
    port: 0,
    logger: quietLogger,
    executeRequest: createRequestExecutor(gatewayService, bridges, quietLogger),
    httpRoutes: [
      {
        path: '/api/v1/*',
        handler: makeRestCatchAllHandler({
          isAuthorized: (request) => adapter.admitHttpRequest(request),
          dispatch: (method, params) => adapter.handleRequest(method, params),
        }),
      },
    ],
  });
  const address = await adapter.start();
  t.after(async () => {
    await adapter.stop();
    for (const { id } of terminalService.getDisplayTerminals()) terminalService.kill(id);
    uiHistoryService.dispose();
    historyStore.close();
  });
  return {
    ...services,
    directory,
    url: `http://127.0.0.1:${address?.port}/api/v1`,
    connect: () => GatewayClient.connect(`ws://127.0.0.1:${address?.port}/`),
  };
}
