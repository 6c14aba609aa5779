import { createServiceBridges } from '../services/Gateway/bridges/createServiceBridges.ts';
import { createRequestExecutor } from '../services/Gateway/methods/createRequestExecutor.ts';
import { makeRestCatchAllHandler } from '../services/Gateway/rest/restOverlay.ts';
import { GatewayRateLimiter } from '../services/Gateway/websocket/GatewayRateLimiter.ts';
import { WebSocketGatewayAdapter } from '../services/Gateway/websocket/WebSocketGatewayAdapter.ts';
import { WebSocketGatewayControlService } from '../services/Gateway/websocket/WebSocketGatewayControlService.ts';
import type { SettingsBackupService } from '../services/settings/SettingsBackupService.ts';
import type { KorBackendServices } from './buildServices.ts';
import { positiveFromEnv } from './korbackend/environment.ts';

/** Puts the services behind one port: WebSocket requests and pushes, and the REST routes beside them. */
export function createGatewayControl(
  services: KorBackendServices,
  settingsBackups: SettingsBackupService,
): WebSocketGatewayControlService {
  const { gatewayService, accessTokenService } = services;
  const executeRequest = createRequestExecutor(
    gatewayService,
    createServiceBridges({ ...services, settingsBackups }),
  );
  const rateLimiter = new GatewayRateLimiter({
    capacity: positiveFromEnv('TOVREL_RATE_LIMIT_BURST', 60),
    refillPerSecond: positiveFromEnv('TOVREL_RATE_LIMIT_REFILL', 1),
  });

  return new WebSocketGatewayControlService({
    createAdapter(host, port, ipFilter) {
      const adapter: WebSocketGatewayAdapter = new WebSocketGatewayAdapter(gatewayService, {
        host,
        port,
        ipFilter,
        executeRequest,
        rateLimiter,
        accessTokenAuth: { verifyToken: (token) => accessTokenService.verifyToken(token) },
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
      return adapter;
    },
  });
}
