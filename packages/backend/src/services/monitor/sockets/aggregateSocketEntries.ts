import type { MonitorNetworkConnection } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../../util/present.ts';
import { forEachSliced } from './forEachSliced.ts';
import type { MonitorSocketEntry } from './MonitorSocketEntry.ts';

const MAX_SOCKET_ROWS = 24;

/** A bound socket without a peer, as each system calls it. */
const LISTENING_STATE = /^(listen|bound|unconn)$/i;
const WILDCARD_ADDRESSES: readonly string[] = ['*', '0.0.0.0', '::'];

interface SocketGroup extends MonitorNetworkConnection {
  remoteAddresses: string[];
}

/**
 * Folds a machine's sockets into the rows that tell most: listeners with the connections that came in through them,
 * then groups of other connections.
 */
export async function aggregateSocketEntries(
  entries: readonly MonitorSocketEntry[],
): Promise<MonitorNetworkConnection[]> {
  const groups = new SocketGroups();
  const connections: MonitorSocketEntry[] = [];
  await forEachSliced(entries, (entry) => {
    if (isListening(entry)) groups.addListener(entry);
    else connections.push(entry);
  });
  await forEachSliced(connections, (entry) => groups.addConnection(entry));
  return groups.rows();
}

/** A datagram socket takes from everybody, whatever its state is called. */
function isListening({ protocol, state }: MonitorSocketEntry): boolean {
  return protocol === 'udp' || (state !== undefined && LISTENING_STATE.test(state));
}

class SocketGroups {
  /** In the order of their making. */
  readonly #all: SocketGroup[] = [];
  /** By process and port: busy servers have tens of thousands of sockets, too many to search all groups for each. */
  readonly #buckets = new Map<number, SocketGroup[]>();

  addListener(entry: MonitorSocketEntry): void {
    const bucket = this.#bucketOf(entry);
    const group =
      bucket.find((other) => isSamePort(other, entry) && other.localAddress === entry.localAddress) ??
      this.#create(entry, bucket, true);
    group.user ??= entry.user;
    group.state = entry.state?.toUpperCase() ?? 'LISTEN';
  }

  /** A connection belongs to the listener on its own address, else to the one on all addresses. */
  addConnection(entry: MonitorSocketEntry): void {
    const bucket = this.#bucketOf(entry);
    let group: SocketGroup | undefined;
    for (const other of bucket) {
      if (!isSamePort(other, entry)) continue;
      if (other.localAddress === entry.localAddress) {
        group = other;
        break;
      }
      if (
        other.isListening &&
        entry.localPort !== undefined &&
        WILDCARD_ADDRESSES.includes(other.localAddress)
      ) {
        group ??= other;
      }
    }
    group ??= this.#create(entry, bucket, false);
    group.user ??= entry.user;
    group.connectionCount++;
    if (group.state === undefined || group.state === 'LISTEN') {
      group.state = entry.state?.toUpperCase() ?? group.state;
    }
    const { remoteAddress } = entry;
    if (remoteAddress && remoteAddress !== '*' && remoteAddress !== '0.0.0.0') {
      group.remoteAddresses.push(remoteAddress);
    }
  }

  rows(): MonitorNetworkConnection[] {
    for (const group of this.#all) {
      const { remoteAddresses: hosts } = group;
      group.remoteHostCount = hosts.length < 2 ? hosts.length : new Set(hosts).size;
    }
    const rows = firstInOrder(this.#all, byWeight, MAX_SOCKET_ROWS).map(({ remoteAddresses, ...row }) =>
      present(row),
    );
    // Pieces of a text keep all of it in memory, and the machine's whole list may be megabytes.
    return structuredClone(rows);
  }

  #bucketOf({ pid = 0, localPort = 0 }: MonitorSocketEntry): SocketGroup[] {
    const key = pid * 65_536 + localPort;
    let bucket = this.#buckets.get(key);
    if (!bucket) {
      bucket = [];
      this.#buckets.set(key, bucket);
    }
    return bucket;
  }

  #create(entry: MonitorSocketEntry, bucket: SocketGroup[], isListening: boolean): SocketGroup {
    const group = {
      protocol: entry.protocol,
      localAddress: entry.localAddress,
      localPort: entry.localPort,
      state: entry.state?.toUpperCase(),
      isListening,
      pid: entry.pid,
      processName: entry.processName,
      user: entry.user,
      remoteHostCount: 0,
      connectionCount: 0,
      remoteAddresses: [],
    };
    this.#all.push(group);
    bucket.push(group);
    return group;
  }
}

function isSamePort(group: SocketGroup, entry: MonitorSocketEntry): boolean {
  return (
    group.localPort === entry.localPort &&
    group.pid === entry.pid &&
    group.protocol === entry.protocol &&
    group.processName === entry.processName
  );
}

function byWeight(a: SocketGroup, b: SocketGroup): number {
  return (
    Number(b.isListening) - Number(a.isListening) ||
    b.connectionCount - a.connectionCount ||
    b.remoteHostCount - a.remoteHostCount ||
    (a.localPort ?? 0) - (b.localPort ?? 0)
  );
}

/** The head of the sorted list, without sorting the rest of it. */
function firstInOrder<T>(items: Iterable<T>, compare: (a: T, b: T) => number, count: number): T[] {
  const head: T[] = [];
  for (const item of items) {
    if (head.length === count && compare(item, head[count - 1]!) >= 0) continue;
    const place = head.findIndex((other) => compare(item, other) < 0);
    head.splice(place < 0 ? head.length : place, 0, item);
    head.length = Math.min(head.length, count);
  }
  return head;
}
