const OCTET = String.raw`(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)`;
const RANGE = new RegExp(String.raw`^(${OCTET}(?:\.${OCTET}){3})(?:\s*/\s*(\d{1,2}))?$`);

/** Reads a range such as "10.0.0.0/8", or a single address. What cannot be read admits nobody to the gateway. */
export function parseIpv4Range(text: string): { network: string; prefix: number } | undefined {
  const [, network, digits = '32'] = RANGE.exec(text.trim()) ?? [];
  const prefix = Number(digits);
  return network && prefix <= 32 ? { network, prefix } : undefined;
}
