import type { GatewayHttpRoute } from '../services/Gateway/websocket/gatewayServer.ts';
import type { WebSocketGatewayAdapter } from '../services/Gateway/websocket/WebSocketGatewayAdapter.ts';

/** Makes a route for the port that is open now, which decides who is let in. */
export type HostRoute = (
  port: Pick<WebSocketGatewayAdapter, 'admitHttpRequest' | 'handleRequest'>,
) => GatewayHttpRoute;
