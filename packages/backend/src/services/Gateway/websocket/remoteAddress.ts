import { BlockList, isIPv4 } from 'node:net';
import { parseIpv4Range } from '@tovrel/shared/gateway/parseIpv4Range.ts';

/** The address ranges of private networks and of self-assigned addresses. */
const LAN_RANGES = ['10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '169.254.0.0/16'];

const IPV4_MAPPED_PREFIX = '::ffff:';

function normalizeAddress(address: string): string {
  return address.trim().toLowerCase().replace(/^\[/, '').replace(/\]$/, '').replace(/%.*$/, '');
}

export function isLoopbackAddress(address: string): boolean {
  const normal = normalizeAddress(address);
  if (normal.startsWith(IPV4_MAPPED_PREFIX))
    return isLoopbackAddress(normal.slice(IPV4_MAPPED_PREFIX.length));
  return normal === 'localhost' || normal === '::1' || normal.startsWith('127.');
}

/** The IPv4 form of an address; IPv6 addresses that map none have none. */
export function resolveRemoteIpv4(address: string): string | undefined {
  const normal = normalizeAddress(address);
  if (normal.startsWith(IPV4_MAPPED_PREFIX)) return normal.slice(IPV4_MAPPED_PREFIX.length);
  return /^\d+\.\d+\.\d+\.\d+$/.test(normal) ? normal : undefined;
}

/** Whether the address lies in the range. No prefix length means that one address; what cannot be read, none. */
export function isIpv4InCidr(address: string, cidr: string): boolean {
  const range = parseIpv4Range(cidr);
  if (!range || !isIPv4(address)) return false;
  const subnet = new BlockList();
  subnet.addSubnet(range.network, range.prefix);
  return subnet.check(address);
}

export function isPrivateLanAddress(address: string): boolean {
  return LAN_RANGES.some((range) => isIpv4InCidr(address, range));
}
