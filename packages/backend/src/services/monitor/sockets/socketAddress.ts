/*
 * Splits the textual ends of a socket into address and port for the parsers of ss, netstat and
 * lsof output.
 */
import type { MonitorSocketEntry } from './MonitorSocketEntry.ts';

type SocketEnds = Pick<MonitorSocketEntry, 'localAddress' | 'localPort' | 'remoteAddress' | 'remotePort'>;

interface SocketAddress {
  address: string;
  port?: number;
}

export function parseSocketEnds(local: string, remote: string | undefined): SocketEnds {
  const { address: localAddress, port: localPort } = parseSocketAddress(local);
  const end = remote === undefined ? undefined : parseSocketAddress(remote);
  return { localAddress, localPort, remoteAddress: end?.address, remotePort: end?.port };
}

/** Reads one end of a socket; the address of an open end is "*". */
export function parseSocketAddress(text: string): SocketAddress {
  const end = text.trim();
  if (end === '' || end === '*' || end === '*:*') return { address: '*' };
  if (end.startsWith('[')) {
    // [2001:db8::4]:8080 gives 2001:db8::4 and 8080; without a port behind the bracket only the
    // address is left.
    const bracket = end.lastIndexOf(']:');
    if (bracket < 0) return { address: end.slice(1).replace(/\]$/, '') };
    return { address: end.slice(1, bracket), port: parsePortToken(end.slice(bracket + 2)) };
  }
  const colon = end.lastIndexOf(':');
  if (colon > 0) {
    const token = end.slice(colon + 1);
    const port = parsePortToken(token);
    if (port !== undefined || token === '*') return { address: end.slice(0, colon), port };
  }
  return { address: end };
}

function parsePortToken(token: string): number | undefined {
  const port = Number.parseInt(token, 10);
  return Number.isNaN(port) ? undefined : port;
}
