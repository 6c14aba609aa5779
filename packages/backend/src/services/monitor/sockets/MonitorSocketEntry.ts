/** One socket as a tool reports it. */
export interface MonitorSocketEntry {
  protocol: 'tcp' | 'udp';
  state?: string;
  localAddress: string;
  localPort?: number;
  remoteAddress?: string;
  remotePort?: number;
  pid?: number;
  processName?: string;
  user?: string;
}

/** Tools tell the versions of one protocol apart ("udp6"). */
export function normalizeProtocol(text: string): MonitorSocketEntry['protocol'] {
  return /^udp/i.test(text) ? 'udp' : 'tcp';
}
