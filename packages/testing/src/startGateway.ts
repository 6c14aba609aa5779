/*
 * Assembles the backend's stores, services, request bridges and WebSocket adapter inside the
 * test's own process, so a test can reach the services directly as well as over the network.
 * Everything rests on one temporary directory, which serves as both home and data directory. The
 * result merges services and stores with the addresses of the running adapter, and `connect` opens
 * a new client at each call.
 */
import type { TestContext } from 'node:test';
import { createNodeSettingsBackups } from '@tovrel/backend/adapters/node/nodeSettingsBackups.ts';
import { buildServices } from '@tovrel/backend/runtimes/buildServices.ts';
import { restRoute } from '@tovrel/backend/runtimes/createGatewayControl.ts';
import { openServerStores } from '@tovrel/backend/runtimes/korbackend/openServerStores.ts';
import { createServiceBridges } from '@tovrel/backend/services/Gateway/bridges/createServiceBridges.ts';
import type { ServiceBridges } from '@tovrel/backend/services/Gateway/bridges/serviceBridges.ts';
import { createRequestExecutor } from '@tovrel/backend/services/Gateway/methods/createRequestExecutor.ts';
import { WebSocketGatewayAdapter } from '@tovrel/backend/services/Gateway/websocket/WebSocketGatewayAdapter.ts';
import { GatewayClient } from './GatewayClient.ts';
import { temporaryDirectory } from './temporaryDirectory.ts';

const quietLogger = { info: () => {}, warn: () => {}, error: () => {} };

/** A headless server's services behind a free port of this process; `otherBridges` take the place of their own. */
export async function startGateway(t: TestContext, otherBridges: ServiceBridges = {}) {
  const directory = temporaryDirectory(t);
  process.env.HOME = directory;
  const stores = openServerStores(directory);
  const services = buildServices({ name: 'korbackend', dataDir: directory, stores });
  const { agentService, gatewayService, terminalService } = services;
  const settingsBackups = createNodeSettingsBackups(stores.settingsService, (settings) =>
    agentService.updateSettings(settings),
  );
  // The later spread wins, so a test replaces one bridge by its key and keeps the rest.
  const bridges = { ...createServiceBridges({ ...services, settingsBackups }), ...otherBridges };
  const adapter: WebSocketGatewayAdapter = new WebSocketGatewayAdapter(gatewayService, {
    host: '127.0.0.1',
    port: 0,
    logger: quietLogger,
    executeRequest: createRequestExecutor(gatewayService, bridges, quietLogger),
    // The adapter is named inside its own construction, which works only because this function
    // runs later, when the constant is set.
    httpRoutes: () => [restRoute(adapter)],
  });
  // Port 0 lets the system choose, so the real port is known only from this answer.
  const address = await adapter.start();
  t.after(async () => {
    await adapter.stop();
    for (const { id } of terminalService.getDisplayTerminals()) terminalService.kill(id);
    services.resources.dispose();
  });
  return {
    ...services,
    ...stores,
    directory,
    url: `http://127.0.0.1:${address?.port}/api/v1`,
    connect: () => GatewayClient.connect(`ws://127.0.0.1:${address?.port}/`),
  };
}
