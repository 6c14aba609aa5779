import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { RawData } from 'ws';
import { GatewayConnection, type GatewayRequest, type RequestExecutor } from '../GatewayConnection.ts';
import type { GatewayTransport } from '../GatewayTransport.ts';
import { HEALTH_PATH } from '../rest/restRoutes.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import {
  type AccessTokenAuth,
  ClientAdmission,
  countedAddress,
  type GatewayIpFilter,
  isFromThisMachine,
} from './ClientAdmission.ts';
import type { GatewayRateLimiter } from './GatewayRateLimiter.ts';
import {
  createDefaultWebSocketServerFactory,
  type GatewayHttpRoute,
  type GatewayLogger,
  type GatewayServer,
  type GatewayServerFactory,
  type GatewaySocket,
} from './gatewayServer.ts';
import { isLoopbackAddress } from './remoteAddress.ts';
import { extractAccessToken } from './requestToken.ts';
import { WebSocketClientTransport } from './WebSocketClientTransport.ts';

export interface WebSocketGatewayAdapterOptions {
  host: string;
  port: number;
  executeRequest: RequestExecutor;
  accessTokenAuth?: AccessTokenAuth;
  rateLimiter?: GatewayRateLimiter;
  ipFilter?: GatewayIpFilter;
  /** Asked at each request. */
  httpRoutes?: () => GatewayHttpRoute[];
  serverFactory?: GatewayServerFactory;
  logger?: GatewayLogger;
}

/** Where the adapter attaches its clients for pushes. */
export interface TransportRegistry {
  registerTransport(transport: GatewayTransport): void;
  unregisterTransport(transportId: string): void;
}

/**
 * What is not charged to the request budget, which everybody at the client's address shares: typing, of which every
 * keystroke is a request of its own, and whatever holds the agent back.
 */
const UNCHARGED_METHODS = new Set([
  'terminal:write',
  'terminal:resize',
  'terminal:kill',
  'agent:stopTask',
  'agent:replyMessage',
  'agent:replyCommandApproval',
  'agent:rollbackToMessage',
  'agent:deleteChatSession',
  'agent:deleteChatSessions',
  'filesystem:cancelTransfer',
  'filesystem:cancelTransferTask',
]);

/** How soon a client has to leave whose token is withdrawn, in the settings or by hand in their file. */
const TOKEN_CHECK_MS = 2000;

/** Most proxies and routers drop a connection that carries nothing for a minute, some after 50 seconds. */
const PING_MS = 30_000;

const CLOSE_GOING_AWAY = 1001;
const CLOSE_POLICY_VIOLATION = 1008;

/** One listening port: WebSocket clients with their requests and pushes, and the host's HTTP routes. */
export class WebSocketGatewayAdapter {
  readonly #registry: TransportRegistry;
  readonly #options: WebSocketGatewayAdapterOptions;
  readonly #logger: GatewayLogger;
  readonly #admission: ClientAdmission;
  /** Every open socket, with its transport's id once it is admitted. */
  readonly #sockets = new Map<GatewaySocket, string | undefined>();
  #server: GatewayServer | null = null;

  constructor(registry: TransportRegistry, options: WebSocketGatewayAdapterOptions) {
    this.#registry = registry;
    this.#options = options;
    this.#logger = options.logger ?? console;
    const { accessTokenAuth, rateLimiter, ipFilter } = options;
    this.#admission = new ClientAdmission({ accessTokenAuth, rateLimiter, ipFilter, logger: this.#logger });
  }

  /** Resolves with the bound address; fails when the port cannot be bound. */
  async start(): Promise<AddressInfo | undefined> {
    if (this.#server) return undefined;
    const { host, port, httpRoutes, serverFactory } = this.#options;
    const server = (serverFactory ?? createDefaultWebSocketServerFactory(httpRoutes))({ host, port });
    this.#server = server;
    server.onConnection((socket, request) => this.#handleConnection(socket, request));
    try {
      const address = await server.listen();
      server.onError((error) => this.#logger.error('[WebSocketGatewayAdapter] Server error.', error));
      this.#logger.info(`[WebSocketGatewayAdapter] Listening on ws://${host}:${address.port}`);
      return address;
    } catch (error) {
      this.#server = null;
      throw error;
    }
  }

  async stop(): Promise<void> {
    const server = this.#server;
    if (!server) return;
    this.#server = null;
    for (const [socket, transportId] of this.#sockets) {
      if (transportId !== undefined) this.#registry.unregisterTransport(transportId);
      socket.close(CLOSE_GOING_AWAY);
    }
    this.#sockets.clear();
    await server.close();
    this.#logger.info('[WebSocketGatewayAdapter] Stopped.');
  }

  /** Whether an HTTP request may use the port's routes: the same rule as for WebSocket connections. */
  async admitHttpRequest(request: IncomingMessage): Promise<boolean> {
    // A proxy that checks the server's health looks like one that relays a stranger. Both learn only that it lives.
    const isHealthCheck = request.method === 'GET' && request.url === HEALTH_PATH;
    if (isHealthCheck && isLoopbackAddress(request.socket.remoteAddress ?? '')) return true;
    return this.#admission.admit(request);
  }

  /** Runs a gateway method for a caller without a socket. */
  async handleRequest(method: string, params: unknown, request?: IncomingMessage): Promise<unknown> {
    const connection = GatewayConnection.inert(request && (() => this.#admission.tokenNameOf(request)));
    try {
      return await this.#options.executeRequest({ method, params }, connection);
    } finally {
      connection.close();
    }
  }

  #handleConnection(socket: GatewaySocket, request: IncomingMessage): void {
    this.#sockets.set(socket, undefined);
    socket.on('error', (error) => {
      const transportId = this.#sockets.get(socket);
      const when = transportId ? `(${transportId})` : 'before authorization';
      this.#logger.warn(`[WebSocketGatewayAdapter] Client socket error ${when}.`, error);
    });
    socket.on('close', () => this.#cleanupSocket(socket));

    // What a client sends before it is admitted waits in the network and takes no memory here.
    socket.pause();
    this.#authorizeAndAttach(socket, request)
      .then((connection) => {
        if (!connection) return;
        socket.on('message', (data: RawData) => {
          // One that was told to leave may go on sending.
          if (!this.#sockets.has(socket)) return;
          void this.#handleIncomingMessage(connection, countedAddress(request), data);
        });
        socket.resume();
      })
      .catch((error) => {
        this.#logger.error('[WebSocketGatewayAdapter] Client admission failed.', error);
        socket.terminate();
      });
  }

  async #authorizeAndAttach(
    socket: GatewaySocket,
    request: IncomingMessage,
  ): Promise<GatewayConnection | undefined> {
    if (!(await this.#admission.admit(request))) {
      socket.close(CLOSE_POLICY_VIOLATION, 'Unauthorized');
      // It is not read any more, so its own goodbye would never be heard.
      request.socket.end();
      return undefined;
    }
    const scopes = await this.#scopesFor(request);
    if (!this.#sockets.has(socket)) return undefined;

    const transport = new WebSocketClientTransport(socket, this.#logger, request.socket);
    this.#sockets.set(socket, transport.id);
    this.#registry.registerTransport(transport);
    const address = countedAddress(request);
    const connection = new GatewayConnection({
      isSameMachine: isFromThisMachine(request),
      scopes,
      tokenName: () => this.#admission.tokenNameOf(request),
      send: (frame) => transport.answer(frame),
      push: (frame) => transport.push(frame),
    });
    const pings = setInterval(() => socket.ping(), PING_MS).unref();
    socket.on('close', () => {
      clearInterval(pings);
      connection.close();
    });
    if (this.#admission.needsToken(request)) this.#watchToken(socket, request);
    this.#logger.info(`[WebSocketGatewayAdapter] Client connected: ${address} (${transport.id})`);
    return connection;
  }

  #watchToken(socket: GatewaySocket, request: IncomingMessage): void {
    const timer = setInterval(async () => {
      if (!(await this.#admission.hasLostToken(request)) || !this.#sockets.has(socket)) return;
      this.#logger.warn(
        `[WebSocketGatewayAdapter] Token withdrawn: ${countedAddress(request)} has to leave.`,
      );
      this.#cleanupSocket(socket);
      socket.close(CLOSE_POLICY_VIOLATION, 'Unauthorized');
    }, TOKEN_CHECK_MS).unref();
    socket.on('close', () => clearInterval(timer));
  }

  async #scopesFor(request: IncomingMessage): Promise<string[]> {
    const token = extractAccessToken(request);
    return (token && (await this.#options.accessTokenAuth?.scopesForToken?.(token))) || [];
  }

  #cleanupSocket(socket: GatewaySocket): void {
    const transportId = this.#sockets.get(socket);
    this.#sockets.delete(socket);
    if (transportId === undefined) return;
    this.#registry.unregisterTransport(transportId);
    this.#logger.info(`[WebSocketGatewayAdapter] Client disconnected: ${transportId}`);
  }

  async #handleIncomingMessage(
    connection: GatewayConnection,
    clientKey: string,
    data: RawData,
  ): Promise<void> {
    let id: string | undefined;
    try {
      const request = parseRequest(data);
      id = request.id;
      this.#chargeRequest(request.method, clientKey);
      const result = await this.#options.executeRequest(request, connection);
      if (id) this.#sendResult(connection, id, result);
    } catch (error) {
      const { code, message } = normalizeRpcError(error);
      if (id) {
        connection.send({ type: 'gateway:response', id, ok: false, error: { code, message } });
      } else {
        this.#logger.warn(`[WebSocketGatewayAdapter] Dropped invalid notification (${code}): ${message}`);
      }
    }
  }

  #sendResult(connection: GatewayConnection, id: string, result: unknown): void {
    try {
      connection.send({ type: 'gateway:response', id, ok: true, result });
    } catch (error) {
      this.#logger.warn('[WebSocketGatewayAdapter] Failed to send RPC response.', error);
      // The client hears of it too; it would wait for ever.
      throw error;
    }
  }

  #chargeRequest(method: string, clientKey: string): void {
    const { rateLimiter } = this.#options;
    if (!rateLimiter || UNCHARGED_METHODS.has(method)) return;
    const { allowed, retryAfterMs = 1000 } = rateLimiter.check(clientKey);
    if (allowed) return;
    const seconds = Math.ceil(retryAfterMs / 1000);
    throw new WebSocketRpcError('RATE_LIMITED', `rate limited; retry in ${seconds}s`);
  }
}

function messageText(data: RawData): string {
  if (Array.isArray(data)) return Buffer.concat(data).toString('utf8');
  return Buffer.isBuffer(data) ? data.toString('utf8') : Buffer.from(data).toString('utf8');
}

function parseRequest(data: RawData): GatewayRequest {
  let payload: unknown;
  try {
    payload = JSON.parse(messageText(data));
  } catch {
    throw new WebSocketRpcError('BAD_JSON', 'Incoming websocket message is not valid JSON.');
  }
  if (typeof payload !== 'object' || payload === null || Array.isArray(payload)) {
    throw new WebSocketRpcError('BAD_REQUEST', 'Websocket request payload must be an object.');
  }
  const { id, method, params } = payload as Record<string, unknown>;
  if (typeof method !== 'string' || method === '') {
    throw new WebSocketRpcError('BAD_REQUEST', 'Websocket request method must be a non-empty string.');
  }
  return { id: id === undefined ? undefined : textForm(id), method, params };
}

function textForm(id: unknown): string {
  return typeof id === 'object' && id !== null ? JSON.stringify(id) : String(id);
}

export function normalizeRpcError(error: unknown): { code: string; message: string } {
  if (error instanceof WebSocketRpcError) return { code: error.code, message: error.message };
  if (error instanceof Error) return { code: 'INTERNAL_ERROR', message: messageOf(error) };
  return { code: 'INTERNAL_ERROR', message: 'Unexpected websocket adapter error.' };
}
