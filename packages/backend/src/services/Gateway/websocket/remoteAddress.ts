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

/** An IPv4 address as an unsigned 32-bit number. */
export function parseIpv4ToNum(address: string): number | undefined {
  const parts = address.split('.').map((part) => Number.parseInt(part, 10));
  if (parts.length !== 4 || !parts.every((part) => part >= 0 && part <= 255)) return undefined;
  return parts.reduce((sum, part) => sum * 256 + part, 0);
}

/** Whether the address lies in the range; an entry without a prefix length means that one address. */
export function isIpv4InCidr(address: string, cidr: string): boolean {
  const [network = '', prefixText] = cidr.split('/');
  const addressNumber = parseIpv4ToNum(address);
  const networkNumber = parseIpv4ToNum(network.trim());
  if (addressNumber === undefined || networkNumber === undefined) return false;
  const prefix = prefixText === undefined ? 32 : Number.parseInt(prefixText, 10);
  if (!(prefix >= 0 && prefix <= 32)) return false;
  const blockSize = 2 ** (32 - prefix);
  return Math.floor(addressNumber / blockSize) === Math.floor(networkNumber / blockSize);
}

export function isPrivateLanAddress(address: string): boolean {
  return LAN_RANGES.some((range) => isIpv4InCidr(address, range));
}
