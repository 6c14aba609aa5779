import { forEachSliced } from './forEachSliced.ts';
import { type MonitorSocketEntry, normalizeProtocol } from './MonitorSocketEntry.ts';
import { parseSocketAddress, parseSocketEnds } from './socketAddress.ts';

export const LINUX_SOCKET_COMMAND =
  'ss -H -tunap 2>/dev/null || netstat -tunap 2>/dev/null || netstat -tuna 2>/dev/null || true';

/** Protocol, state, two queues, both ends and the first of the processes that hold the socket. */
const SS_LINE =
  /^[ \t]*(\S+)[ \t]+(\S+)[ \t]+\S+[ \t]+\S+[ \t]+(\S+)[ \t]+(\S+)(?:.*?users:\(\("([^"]*)",pid=(\d+))?/gm;

/** Reads the list of whichever tool the machine has. */
export async function parseLinuxSocketEntries(text: string): Promise<MonitorSocketEntry[]> {
  const isNetstat = text.startsWith('Active Internet connections') || text.includes('Proto ');
  const entries: MonitorSocketEntry[] = [];
  if (isNetstat) {
    await forEachSliced(text.split('\n'), (line) => {
      const entry = parseNetstatLine(line);
      if (entry) entries.push(entry);
    });
  } else {
    await forEachSliced(text.matchAll(SS_LINE), (match) => entries.push(readSsLine(match)));
  }
  return entries;
}

/** Of long lists this is the greater part of the work, so it makes nothing that it does not keep. */
function readSsLine(match: RegExpExecArray): MonitorSocketEntry {
  const local = parseSocketAddress(match[3]!);
  const remote = parseSocketAddress(match[4]!);
  return {
    protocol: normalizeProtocol(match[1]!),
    state: match[2],
    localAddress: local.address,
    localPort: local.port,
    remoteAddress: remote.address,
    remotePort: remote.port,
    processName: match[5],
    pid: match[6] === undefined ? undefined : Number(match[6]),
  };
}

function parseNetstatLine(line: string): MonitorSocketEntry | undefined {
  const [name = '', , , local = '', remote, ...rest] = line.trim().split(/\s+/);
  if (remote === undefined || name === 'Proto' || name === 'Active') return undefined;
  const protocol = normalizeProtocol(name);
  const [state, owner = ''] = protocol === 'udp' ? ['LISTEN', rest[0]] : rest;
  const [, pid, processName] = /^(\d+)\/(.+)$/.exec(owner) ?? [];
  return {
    protocol,
    state,
    ...parseSocketEnds(local, remote),
    processName,
    pid: pid === undefined ? undefined : Number(pid),
  };
}
