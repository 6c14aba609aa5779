import { once } from 'node:events';
import { connect, createServer, type Server, type Socket } from 'node:net';
import type { SshTunnelConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { Client, ClientChannel } from 'ssh2';
import { waitWithSignal } from '../../../util/async/abort.ts';
import { acceptSocks5Request, SOCKS5_REPLY, turnAway } from './socks5Server.ts';
import { openForwardChannel } from './sshTransport.ts';

const log = logger('SSH');

/** A forward without an address serves this machine only: it is a door into the network behind it. */
const LOOPBACK = '127.0.0.1';

/** What is closed when the session ends. */
interface ForwardOwner {
  readonly resources: DisposableStack;
}

interface RemoteForward {
  host: string;
  port: number;
  tunnel: SshTunnelConfig;
}

/** A server may hold the port of a connection that has been lost until its system misses the client: on Linux after 2:11 h. */
const HELD_PORT_MS = 135 * 60_000;
const RETRY_BASE_MS = 1000;
const RETRY_MAX_MS = 60_000;

/**
 * Opens the forwards, and tells of each that cannot be opened. Those are tried again in the background, and keep nobody
 * waiting.
 */
export async function setupPortForwards(
  owner: ForwardOwner,
  client: Client,
  tunnels: readonly SshTunnelConfig[],
  onFailure: (message: string) => void,
): Promise<void> {
  const remoteForwards: RemoteForward[] = [];
  if (tunnels.some(({ type }) => type === 'Remote')) serveRemoteForwards(client, remoteForwards);

  for (const tunnel of tunnels) {
    const open = () => openForward(owner, client, tunnel, remoteForwards);
    try {
      await open();
    } catch (error) {
      onFailure(`${tunnel.name || tunnel.port}: ${messageOf(error)}. It is tried again.`);
      if (!owner.resources.disposed) void openLater(owner, open);
    }
  }
}

async function openLater(owner: ForwardOwner, open: () => Promise<void>): Promise<void> {
  const ended = new AbortController();
  owner.resources.defer(() => ended.abort());
  const lastMs = performance.now() + HELD_PORT_MS;
  for (let ms = RETRY_BASE_MS; performance.now() < lastMs; ms = Math.min(2 * ms, RETRY_MAX_MS)) {
    await waitWithSignal(ms, ended.signal).catch(() => {});
    if (ended.signal.aborted) return;
    const isOpen = await open().then(
      () => true,
      () => false,
    );
    if (isOpen) return;
  }
}

async function openForward(
  owner: ForwardOwner,
  client: Client,
  tunnel: SshTunnelConfig,
  remoteForwards: RemoteForward[],
): Promise<void> {
  const host = tunnel.host || LOOPBACK;
  if (tunnel.type === 'Local') {
    await listen(owner, host, tunnel.port, (socket) => forwardLocal(client, socket, tunnel));
  } else if (tunnel.type === 'Dynamic') {
    await listen(owner, host, tunnel.port, (socket) => forwardDynamic(client, socket));
  } else if (tunnel.type === 'Remote') {
    const port = await requestRemoteForward(client, host, tunnel.port);
    if (owner.resources.disposed) return;
    remoteForwards.push({ host, port, tunnel });
    // The server stops listening with the connection; asking it first frees the port at once.
    owner.resources.defer(() => client.unforwardIn(host, port));
  }
}

async function listen(
  owner: ForwardOwner,
  host: string,
  port: number,
  serve: (socket: Socket) => Promise<void>,
): Promise<void> {
  const sockets = new Set<Socket>();
  const server: Server = createServer({ allowHalfOpen: true, noDelay: true }, (socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    socket.on('error', () => {});
    serve(socket).catch(() => socket.destroy());
  });
  server.listen(port, host);
  await once(server, 'listening');
  const close = () => {
    server.close();
    for (const socket of sockets) socket.destroySoon();
  };
  if (owner.resources.disposed) return close();
  owner.resources.defer(close);
  // A machine out of file handles refuses single connections, not the forward.
  server.on('error', (error) => log.warn(`The forward on port ${port}: ${error.message}`));
}

async function forwardLocal(client: Client, socket: Socket, tunnel: SshTunnelConfig): Promise<void> {
  const { targetAddress, targetPort = 0 } = tunnel;
  relay(socket, await openChannelFor(client, socket, targetAddress || LOOPBACK, targetPort));
}

async function forwardDynamic(client: Client, socket: Socket): Promise<void> {
  const destination = await acceptSocks5Request(socket);
  if (!destination) return;
  let channel: ClientChannel;
  try {
    channel = await openChannelFor(client, socket, destination.host, destination.port);
  } catch {
    turnAway(socket, SOCKS5_REPLY.refused);
    return;
  }
  socket.write(SOCKS5_REPLY.connected);
  relay(socket, channel);
}

function openChannelFor(client: Client, socket: Socket, host: string, port: number): Promise<ClientChannel> {
  return openForwardChannel(client, host, port, socket.remoteAddress ?? LOOPBACK, socket.remotePort ?? 0);
}

/** Answers the port on which the server listens. */
function requestRemoteForward(client: Client, host: string, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    client.forwardIn(host, port, (error, grantedPort) => (error ? reject(error) : resolve(grantedPort)));
  });
}

function serveRemoteForwards(client: Client, forwards: readonly RemoteForward[]): void {
  client.on('tcp connection', ({ destIP, destPort }, accept, reject) => {
    const forward = forwards.find(({ host, port }) => host === destIP && port === destPort);
    const { targetAddress, targetPort } = forward?.tunnel ?? {};
    if (!targetAddress || !targetPort) return reject();
    const socket = connect({ host: targetAddress, port: targetPort, allowHalfOpen: true, noDelay: true });
    socket.on('error', () => {});
    relay(socket, accept());
  });
}

/** Passes bytes both ways, each side waiting while the other cannot take more, until both have ended. */
function relay(socket: Socket, channel: ClientChannel): void {
  socket.pipe(channel).pipe(socket);
  channel.on('error', () => {});
  // What the socket has not yet sent still belongs to its client.
  channel.on('close', () => socket.destroySoon());
  // A client may have broken off while the channel opened, as health checks do.
  if (socket.destroyed) channel.resume().close();
  else socket.on('close', () => channel.close());
}
