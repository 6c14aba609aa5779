/*
 * Both proxies check the credentials, note the target, connect to it and only then report success,
 * after which `relay` passes bytes both ways. They differ in how a client states its wish: in one
 * HTTP request, or in SOCKS5 messages that are read field by field. `serve` gives both their port
 * and their shutdown.
 */
import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { readBytes } from '@tovrel/backend/util/disk/readBytes.ts';

export interface ProxyServer {
  readonly port: number;
  /** Where clients have been connected to, as "host:port". */
  readonly targets: string[];
  close(): Promise<void>;
}

export interface ProxyCredentials {
  username: string;
  password: string;
}

/** An HTTP proxy that serves CONNECT to clients which know its credentials. */
export async function startHttpProxy(credentials: ProxyCredentials): Promise<ProxyServer> {
  const expected = `Basic ${Buffer.from(`${credentials.username}:${credentials.password}`).toString('base64')}`;
  const targets: string[] = [];
  const server = createHttpServer().on('connect', (request, socket, head) => {
    if (request.headers['proxy-authorization'] !== expected) {
      socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
      return;
    }
    // The scheme only makes the target parsable: `tcp:` has no default port, so `example.org:80`
    // keeps its 80, which `http:` would drop.
    const { hostname, port } = new URL(`tcp://${request.url}`);
    targets.push(`${hostname}:${port}`);
    const upstream = connect(Number(port), hostname, () => {
      socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
      // Bytes that came right behind the request are no longer in the socket, so they must go
      // first.
      upstream.write(head);
      relay(socket as Socket, upstream);
    });
    upstream.on('error', () => socket.destroy());
  });
  return serve(server, targets);
}

/** A SOCKS5 proxy that serves CONNECT to clients which know its credentials. */
export async function startSocksProxy(credentials: ProxyCredentials): Promise<ProxyServer> {
  const targets: string[] = [];
  const accept = async (socket: Socket) => {
    const [, methods = 0] = await readBytes(socket, 2);
    // Method 2 is a user name with a password; 0xff tells a client which did not offer it that no
    // method suits.
    if (!(await readBytes(socket, methods)).includes(2)) return socket.end(Buffer.of(5, 0xff));
    socket.write(Buffer.of(5, 2));

    const [, nameLength = 0] = await readBytes(socket, 2);
    const username = (await readBytes(socket, nameLength)).toString();
    const [passwordLength = 0] = await readBytes(socket, 1);
    const password = (await readBytes(socket, passwordLength)).toString();
    if (username !== credentials.username || password !== credentials.password) {
      return socket.end(Buffer.of(1, 1));
    }
    socket.write(Buffer.of(1, 0));

    const [, , , addressType] = await readBytes(socket, 4);
    const host =
      addressType === 1
        ? (await readBytes(socket, 4)).join('.')
        : (await readBytes(socket, (await readBytes(socket, 1))[0] ?? 0)).toString();
    const port = (await readBytes(socket, 2)).readUInt16BE();
    targets.push(`${host}:${port}`);
    const upstream = connect(port, host, () => {
      socket.write(Buffer.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
      relay(socket, upstream);
    });
    upstream.on('error', () => socket.destroy());
  };
  const server = createServer((socket) => {
    // Without a listener, an error on a client's socket would end the whole process.
    socket.on('error', () => {});
    accept(socket).catch(() => socket.destroy());
  });
  return serve(server, targets);
}

function relay(near: Socket, far: Socket): void {
  near.pipe(far).pipe(near);
  // `pipe` passes on an end, but neither an error nor a destroyed socket.
  near.on('error', () => far.destroy()).on('close', () => far.destroy());
  // Unlike `destroy`, this lets what is already written reach the client.
  far.on('close', () => near.destroySoon());
}

async function serve(server: Server, targets: string[]): Promise<ProxyServer> {
  const sockets = new Set<Socket>();
  server.on('connection', (socket: Socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    targets,
    close: async () => {
      server.close();
      // The `close` event waits for open connections, and a tunnel could stay open forever.
      for (const socket of sockets) socket.destroy();
      await once(server, 'close');
    },
  };
}
