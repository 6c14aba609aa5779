import { isIP } from 'node:net';
import { checkServerIdentity, type PeerCertificate } from 'node:tls';
import type { NodeConnectionOptions } from '@nats-io/transport-node';
import type { NatsAuthSettings, NatsSettings } from '@tovrel/shared/settings/settings.ts';
import { present } from '../../../../util/present.ts';

export type NatsLibrary = typeof import('@nats-io/transport-node');

export interface NatsBusOptions extends Omit<NatsSettings, 'enabled' | 'url' | 'servers'> {
  servers: string | string[];
  /** What the server calls this client. */
  name?: string;
  onLog?: (line: string) => void;
  onReconnect?: (server: string) => void;
  onDisconnect?: (server: string) => void;
  onError?: (error: unknown) => void;
  /** Opens the connection in place of the library. */
  connect?: NatsLibrary['connect'];
}

/** The options of the bus; nothing when the settings name no server or switch the mesh off. */
export function resolveNatsOptions({ nats }: { nats?: Partial<NatsSettings> }): NatsBusOptions | undefined {
  const servers = nats?.servers?.length ? nats.servers : nats?.url;
  if (!nats || nats.enabled === false || !servers) return undefined;
  const { prefix, queue, maxReconnectAttempts, reconnectTimeWait, timeout, auth } = nats;
  return present({ servers, prefix, queue, maxReconnectAttempts, reconnectTimeWait, timeout, auth });
}

export function toConnectionOptions(nats: NatsLibrary, options: NatsBusOptions): NodeConnectionOptions {
  const {
    servers,
    name = 'tovrel-backend',
    maxReconnectAttempts,
    reconnectTimeWait,
    timeout,
    auth = {},
  } = options;
  const tls = present({
    cert: auth.tlsCert || undefined,
    key: auth.tlsKey || undefined,
    ca: auth.tlsCa || undefined,
  });
  return present({
    servers,
    name,
    // A node knows its own events. In a queue group, each one that came back to it would reach no other node.
    noEcho: true,
    authenticator: chooseAuthenticator(nats, auth),
    tls: Object.keys(tls).length > 0 ? { ...tls, ...checkingAddresses(servers) } : undefined,
    maxReconnectAttempts,
    reconnectTimeWait,
    timeout,
  });
}

/**
 * A certificate is checked against the server's name. Of a server that is given by its address the library tells none, and
 * "localhost" would be checked in its place.
 */
function checkingAddresses(servers: string | string[]) {
  const hosts = [servers].flat().map((server) => {
    const address = server.includes('://') ? server : `nats://${server}`;
    return URL.parse(address)?.hostname.replace(/^\[|\]$/g, '') ?? '';
  });
  const addresses = hosts.filter((host) => isIP(host));
  return {
    checkServerIdentity: (name: string, certificate: PeerCertificate) => {
      const isUntold = name === 'localhost' && !hosts.includes(name);
      const faults = (isUntold ? addresses : []).map((address) => checkServerIdentity(address, certificate));
      return faults.includes(undefined) ? undefined : checkServerIdentity(name, certificate);
    },
  };
}

/** The first kind of credentials that is there wins. */
function chooseAuthenticator(
  nats: NatsLibrary,
  { creds, jwt, jwtSeed, nkeySeed, token, username, password }: NatsAuthSettings,
) {
  const bytes = (text: string) => new TextEncoder().encode(text);
  if (creds) return nats.credsAuthenticator(bytes(creds));
  if (jwt) return nats.jwtAuthenticator(jwt, jwtSeed ? bytes(jwtSeed) : undefined);
  if (nkeySeed) return nats.nkeyAuthenticator(bytes(nkeySeed));
  if (token) return nats.tokenAuthenticator(token);
  return username ? nats.usernamePasswordAuthenticator(username, password ?? '') : undefined;
}

/** The addresses as a log line may show them. */
export function withoutCredentials(servers: string | string[]): string {
  return [servers]
    .flat()
    .map((address) => address.replace(/^(\w+:\/\/)?.*@/s, '$1'))
    .join(',');
}
