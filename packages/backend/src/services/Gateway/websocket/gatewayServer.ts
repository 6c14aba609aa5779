import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { type WebSocket, WebSocketServer } from 'ws';

export type GatewaySocket = WebSocket;

export type GatewayLogger = Pick<Console, 'info' | 'warn' | 'error'>;

export interface GatewayHttpRoute {
  /** An exact path, a path with ":name" parts, or a base followed by a slash and a star. */
  path: string;
  handler: (request: IncomingMessage, response: ServerResponse) => void | Promise<void>;
}

/** The listening side of the gateway. */
export interface GatewayServer {
  onConnection(listener: (socket: GatewaySocket, request: IncomingMessage) => void): void;
  /** Errors after the port is bound. */
  onError(listener: (error: Error) => void): void;
  /** Resolves with the bound address once the port is bound, and fails when it cannot be. */
  listen(): Promise<AddressInfo>;
  close(): Promise<void>;
}

export type GatewayServerFactory = (address: { host: string; port: number }) => GatewayServer;

/** The largest message that a client may send: a file of 32 MiB in Base64, with room for the rest of its request. */
const MAX_MESSAGE_BYTES = 48 * 1024 * 1024;

/** How long a client may take to say goodbye; one that does not answer must not hold up the end of the server. */
const CLOSE_TIMEOUT_MS = 1000;

/**
 * When a quiet connection is asked whether its other end still lives: a client whose network has gone says no goodbye,
 * and routers on the way forget a connection that carries nothing for some minutes.
 */
const CONNECTION_OPTIONS = { keepAlive: true, keepAliveInitialDelay: 60_000 };

// A constant of its own, because the published types do not know the last option yet.
const WEB_SOCKET_OPTIONS = {
  noServer: true,
  maxPayload: MAX_MESSAGE_BYTES,
  closeTimeout: CLOSE_TIMEOUT_MS,
};

/** Whether a route's pattern covers the path; "/base/*" also covers "/base" itself. */
export function httpRouteMatches(pattern: string, pathname: string): boolean {
  if (pattern === pathname) return true;
  if (pattern.endsWith('/*')) {
    const base = pattern.slice(0, -2);
    return pathname === base || pathname.startsWith(`${base}/`);
  }
  const patternParts = pattern.split('/').filter(Boolean);
  const pathParts = pathname.split('/').filter(Boolean);
  return (
    patternParts.length === pathParts.length &&
    patternParts.every((part, index) => part.startsWith(':') || part === pathParts[index])
  );
}

function requestPathname(request: IncomingMessage): string {
  try {
    return new URL(request.url ?? '/', `http://${request.headers.host || 'localhost'}`).pathname;
  } catch {
    return '/';
  }
}

/** One HTTP server that carries the routes and accepts WebSocket upgrades on every path. */
export function createDefaultWebSocketServerFactory(
  httpRoutes: () => GatewayHttpRoute[] = () => [],
): GatewayServerFactory {
  return ({ host, port }) => {
    const webSockets = new WebSocketServer(WEB_SOCKET_OPTIONS);
    const server = createServer(CONNECTION_OPTIONS, (request, response) => void serve(request, response));
    server.on('upgrade', (request, socket, head) => {
      webSockets.handleUpgrade(request, socket, head, (client) =>
        webSockets.emit('connection', client, request),
      );
    });

    async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
      const pathname = requestPathname(request);
      const route = httpRoutes().find(({ path }) => httpRouteMatches(path, pathname));
      try {
        if (route) await route.handler(request, response);
        else answerText(response, 404, 'not found');
      } catch (error) {
        if (response.headersSent) response.destroy();
        else answerText(response, 500, messageOf(error));
      }
    }

    return {
      onConnection: (listener) => void webSockets.on('connection', listener),
      onError: (listener) => void server.on('error', listener),
      listen: () =>
        new Promise((resolve, reject) => {
          server.once('error', reject);
          server.listen(port, host, () => {
            server.off('error', reject);
            resolve(server.address() as AddressInfo);
          });
        }),
      close: () =>
        new Promise((resolve) => {
          webSockets.close();
          server.close(() => resolve());
          server.closeAllConnections();
        }),
    };
  };
}

export function answerText(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' }).end(text);
}
