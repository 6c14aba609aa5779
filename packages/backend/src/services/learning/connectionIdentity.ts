export interface ConnectionTraits {
  name?: string;
  host?: string;
  transport?: string;
  auth?: string;
  domain?: string;
}

/**
 * The key under which facts about a machine are kept. One host reached in two ways counts as two: what holds for an
 * administrator of the domain need not hold for a local one.
 */
export function connectionIdentity({ name, host, transport, auth, domain }: ConnectionTraits): string {
  if (name?.trim()) return name.trim();
  const address = host?.trim() || 'unknown-host';
  const traits = [transport, auth, domain].filter(Boolean).join('/');
  return traits ? `${address} (${traits})` : address;
}
