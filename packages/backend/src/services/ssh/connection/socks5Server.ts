import type { Socket } from 'node:net';
import { readBytes } from '../../../util/disk/readBytes.ts';

const VERSION = 5;
const CONNECT = 1;
const NO_AUTHENTICATION = 0;

/** No bound address is told: 0.0.0.0, port 0. */
const REPLY_TAIL = [0, 1, 0, 0, 0, 0, 0, 0];

export const SOCKS5_REPLY = {
  noAcceptableMethod: Buffer.of(VERSION, 0xff),
  commandNotSupported: Buffer.of(VERSION, 7, ...REPLY_TAIL),
  refused: Buffer.of(VERSION, 5, ...REPLY_TAIL),
  connected: Buffer.of(VERSION, 0, ...REPLY_TAIL),
} as const;

export interface Socks5Destination {
  host: string;
  port: number;
}

/**
 * Speaks the server's side of SOCKS5 (RFC 1928) up to the request for a connection, and leaves whatever the client
 * sends after it in the socket. Answers nothing when it has turned the client away.
 */
export async function acceptSocks5Request(socket: Socket): Promise<Socks5Destination | undefined> {
  const [greetingVersion, methodCount = 0] = await readBytes(socket, 2);
  if (greetingVersion !== VERSION) throw new Error('The client does not speak SOCKS5.');
  const methods = await readBytes(socket, methodCount);
  if (!methods.includes(NO_AUTHENTICATION)) {
    turnAway(socket, SOCKS5_REPLY.noAcceptableMethod);
    return undefined;
  }
  socket.write(Buffer.of(VERSION, NO_AUTHENTICATION));

  const [version, command, , addressType = 0] = await readBytes(socket, 4);
  if (version !== VERSION) throw new Error('The client does not speak SOCKS5.');
  const host = await readAddress(socket, addressType);
  const port = (await readBytes(socket, 2)).readUInt16BE();
  if (command === CONNECT) return { host, port };
  // Judged only now: a client that is still sending when the connection closes does not get to read the reply.
  turnAway(socket, SOCKS5_REPLY.commandNotSupported);
  return undefined;
}

/** Sends a last reply and closes. */
export function turnAway(socket: Socket, reply: Buffer): void {
  socket.end(reply);
  socket.destroySoon();
}

async function readAddress(socket: Socket, type: number): Promise<string> {
  if (type === 1) return (await readBytes(socket, 4)).join('.');
  if (type === 3) {
    const [length = 0] = await readBytes(socket, 1);
    return (await readBytes(socket, length)).toString();
  }
  if (type === 4) {
    const bytes = await readBytes(socket, 16);
    return Array.from({ length: 8 }, (_, group) => bytes.readUInt16BE(group * 2).toString(16)).join(':');
  }
  throw new Error(`Unknown SOCKS5 address type ${type}.`);
}
