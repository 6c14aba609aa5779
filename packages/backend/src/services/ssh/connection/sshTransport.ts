import type { Duplex } from 'node:stream';
import type { SshEndpointConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { Client, ClientChannel } from 'ssh2';
import type { StatusKind } from '../../terminal/statusLines.ts';
import { connectViaHttpProxy, connectViaSocks5Proxy, type ProxyRoute } from './proxySockets.ts';
import { closeClient, connectHop, type HopOwner, onceUsable, type SshContext } from './sshConnection.ts';
import { readCredentials } from './sshCredentials.ts';

const log = logger('SSH');

/** The session for which a chain of connections is built. */
export interface ChainOwner extends HopOwner {
  report(kind: StatusKind, text: string): void;
  /** Closes everything that was opened for the session, the latest first; disposed when the session ends. */
  readonly resources: DisposableStack;
}

/** The transport over which the connection to `endpoint` must run; nothing when the client opens its own. */
export async function buildConnectSocketIfNeeded(
  endpoint: SshEndpointConfig,
  owner: ChainOwner,
  context: SshContext,
): Promise<Duplex | undefined> {
  const { host, port, jumpHost, proxy } = endpoint;
  if (jumpHost) return connectThroughJumpHost(endpoint, jumpHost, owner, context);
  if (proxy?.type !== 'socks5' && proxy?.type !== 'http') return undefined;

  const route: ProxyRoute = {
    proxyHost: proxy.host,
    proxyPort: proxy.port,
    proxyUsername: proxy.username,
    proxyPassword: proxy.password,
    dstHost: host,
    dstPort: port,
  };
  owner.outlook = 'unreached';
  const socket = await (proxy.type === 'socks5' ? connectViaSocks5Proxy(route) : connectViaHttpProxy(route));
  if (owner.resources.disposed) {
    socket.destroy();
    throw new Error('The session has ended.');
  }
  owner.resources.defer(() => socket.destroySoon());
  return socket;
}

async function connectThroughJumpHost(
  { host, port }: SshEndpointConfig,
  jumpHost: SshEndpointConfig,
  owner: ChainOwner,
  context: SshContext,
): Promise<Duplex> {
  const label = `[Jump:${jumpHost.host}]`;
  owner.report('step', `${label} Establishing tunnel via jump host ${jumpHost.host}...`);
  // Read before the transport opens: what a server says first is lost unless the client listens at once.
  const credentials = await readCredentials(jumpHost).catch((error) => {
    throw new Error(`${label} Failed to read private key: ${messageOf(error)}`);
  });
  const transport = await buildConnectSocketIfNeeded(jumpHost, owner, context);
  if (owner.resources.disposed) throw new Error('The session has ended.');

  const client = connectHop(context, jumpHost, credentials, owner, transport);
  owner.resources.defer(() => closeClient(client));
  await untilUsable(client);
  client.on('error', (error) => log.warn(`${label} ${error.message}`));
  // From here on it is the next machine that has to answer.
  owner.outlook = 'unreached';
  owner.report('success', `${label} Jump host ready. Requesting forward to target ${host}:${port}...`);
  try {
    const channel = await openForwardChannel(client, host, port);
    channel.on('close', () => closeClient(client));
    return channel;
  } catch (error) {
    closeClient(client);
    throw new Error(`${label} Jump host failed to forward to ${host}: ${messageOf(error)}`);
  }
}

function untilUsable(client: Client): Promise<void> {
  return new Promise((resolve, reject) => {
    onceUsable(client, resolve);
    client.on('error', reject);
    client.once('close', () => reject(new Error('The connection was closed.')));
  });
}

/** A channel to a destination as the remote machine sees it, with the address of whoever asked for it. */
export function openForwardChannel(
  client: Client,
  host: string,
  port: number,
  originAddress = '127.0.0.1',
  originPort = 0,
): Promise<ClientChannel> {
  return new Promise((resolve, reject) => {
    client.forwardOut(originAddress, originPort, host, port, (error, channel) =>
      error ? reject(error) : resolve(channel),
    );
  });
}
