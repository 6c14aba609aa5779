import { randomInt } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { type EventEmitter, once } from 'node:events';
import { createServer } from 'node:net';

const HOST = '127.0.0.1';

/**
 * A port that nothing uses, outside of the range from which the system serves all other programs. Its server may start much
 * later: while this process lives, it holds the UDP port of that number, and so nobody else is given the same one.
 */
export async function findFreePort(): Promise<number> {
  const listens = (socket: EventEmitter) =>
    once(socket, 'listening').then(
      () => true,
      () => false,
    );
  while (true) {
    const port = randomInt(20_000, 32_000);
    const reservation = createSocket('udp4').bind(port, HOST);
    if (!(await listens(reservation))) continue;
    reservation.unref();
    const server = createServer().listen(port, HOST);
    if (!(await listens(server))) {
      reservation.close();
      continue;
    }
    server.close();
    await once(server, 'close');
    return port;
  }
}
