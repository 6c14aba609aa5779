import { createServiceBridges } from '../services/Gateway/bridges/createServiceBridges.ts';
import { createRequestExecutor } from '../services/Gateway/methods/createRequestExecutor.ts';
import { makeRestCatchAllHandler } from '../services/Gateway/rest/restOverlay.ts';
import type { GatewayRateLimiter } from '../services/Gateway/websocket/GatewayRateLimiter.ts';
import { WebSocketGatewayAdapter } from '../services/Gateway/websocket/WebSocketGatewayAdapter.ts';
import { WebSocketGatewayControlService } from '../services/Gateway/websocket/WebSocketGatewayControlService.ts';
import type { SettingsBackupService } from '../services/settings/SettingsBackupService.ts';
import type { Services } from './buildServices.ts';
import { exposeObservability } from './exposeObservability.ts';
import type { HostRoute } from './HostRoute.ts';

export interface GatewayEdges {
  rateLimiter?: GatewayRateLimiter;
  settingsBackups?: SettingsBackupService;
}

export const restRoute: HostRoute = (port) => ({
  path: '/api/v1/*',
  handler: makeRestCatchAllHandler({
    isAuthorized: (request) => port.admitHttpRequest(request),
    dispatch: (method, params, request) => port.handleRequest(method, params, request),
  }),
});

/** Puts the services behind one port: WebSocket requests and pushes, and the HTTP routes beside them. */
export function createGatewayControl(
  services: Services,
  { rateLimiter, settingsBackups }: GatewayEdges = {},
): WebSocketGatewayControlService {
  const { gatewayService, accessTokenService, bridges, httpRoutes } = services;
  Object.assign(bridges, createServiceBridges({ ...services, settingsBackups }));
  httpRoutes.push(restRoute);
  exposeObservability(services);
  const executeRequest = createRequestExecutor(gatewayService, bridges);

  const control = new WebSocketGatewayControlService({
    createAdapter(host, port, ipFilter) {
      const adapter: WebSocketGatewayAdapter = new WebSocketGatewayAdapter(gatewayService, {
        host,
        port,
        ipFilter,
        executeRequest,
        rateLimiter,
        accessTokenAuth: accessTokenService,
        httpRoutes: () => httpRoutes.map((route) => route(adapter)),
      });
      return adapter;
    },
  });
  services.commandPolicyService.setOwnPort(() => control.getState().port);
  return control;
}
