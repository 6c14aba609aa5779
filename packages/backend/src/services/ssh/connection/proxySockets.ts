import { request } from 'node:http';
import type { Socket } from 'node:net';

/** Time for a proxy to reach the target and say so. */
const PROXY_HANDSHAKE_LIMIT_MS = 10_000;

export interface ProxyRoute {
  proxyHost: string;
  proxyPort: number;
  proxyUsername?: string;
  proxyPassword?: string;
  dstHost: string;
  dstPort: number;
}

/** The proxy lets nobody in with that login, and may lock the account of whoever goes on trying. */
export class ProxyLoginRefused extends Error {
  constructor({ proxyHost, proxyPort }: ProxyRoute) {
    super(`The proxy ${proxyHost}:${proxyPort} refused its user or password.`);
  }
}

/** A connection to the target through a SOCKS5 proxy. */
export async function connectViaSocks5Proxy(route: ProxyRoute): Promise<Socket> {
  const { SocksClient } = await import('socks');
  const connecting = SocksClient.createConnection({
    command: 'connect',
    proxy: {
      type: 5,
      host: route.proxyHost,
      port: route.proxyPort,
      ...(route.proxyUsername && { userId: route.proxyUsername, password: route.proxyPassword ?? '' }),
    },
    destination: { host: route.dstHost, port: route.dstPort },
    timeout: PROXY_HANDSHAKE_LIMIT_MS,
    set_tcp_nodelay: true,
  });
  const { socket } = await connecting.catch((error: Error) => {
    throw /authentication/i.test(error.message) ? new ProxyLoginRefused(route) : error;
  });
  return socket;
}

/** A connection to the target through the CONNECT tunnel of an HTTP proxy. */
export function connectViaHttpProxy(route: ProxyRoute): Promise<Socket> {
  const target = `${route.dstHost.includes(':') ? `[${route.dstHost}]` : route.dstHost}:${route.dstPort}`;
  const login = `${route.proxyUsername}:${route.proxyPassword ?? ''}`;
  return new Promise((resolve, reject) => {
    const tunnel = request({
      method: 'CONNECT',
      host: route.proxyHost,
      port: route.proxyPort,
      path: target,
      agent: false,
      headers: {
        Host: target,
        ...(route.proxyUsername && {
          'Proxy-Authorization': `Basic ${Buffer.from(login).toString('base64')}`,
        }),
      },
    });
    const timer = setTimeout(() => {
      tunnel.destroy(new Error(`The HTTP proxy did not answer within ${PROXY_HANDSHAKE_LIMIT_MS / 1000} s.`));
    }, PROXY_HANDSHAKE_LIMIT_MS);
    const refuse = (status = 0) => {
      tunnel.destroy();
      const refusal = new Error(`The HTTP proxy refused the tunnel to ${target} with status ${status}.`);
      reject(status === 407 ? new ProxyLoginRefused(route) : refusal);
    };

    tunnel.on('connect', ({ statusCode }, socket: Socket, head) => {
      clearTimeout(timer);
      if (statusCode !== 200) return refuse(statusCode);
      if (head.length > 0) socket.unshift(head);
      resolve(socket.setNoDelay(true));
    });
    tunnel.on('response', ({ statusCode }) => refuse(statusCode));
    tunnel.on('close', () => clearTimeout(timer));
    tunnel.on('error', reject);
    tunnel.end();
  });
}
