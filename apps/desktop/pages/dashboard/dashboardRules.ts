import type { DashboardState } from '@tovrel/shared/observability/dashboard.ts';
import { isPort } from '@tovrel/shared/util/isPort.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

const USUAL_GATEWAY_PORTS = [17_888, 18_789];

/** Asks the host, and a gateway on this machine where the host knows no such request; nothing when nobody answers. */
export async function fetchDashboardState(
  gatewayPort: number | undefined,
): Promise<DashboardState | undefined> {
  try {
    const state = await korvash.dashboard.state();
    if (isPlainObject(state)) return state;
  } catch (error) {
    if (!messageOf(error).includes('No handler registered')) throw error;
  }
  for (const port of new Set([gatewayPort ?? 0, ...USUAL_GATEWAY_PORTS])) {
    if (!isPort(port)) continue;
    try {
      const response = await fetch(`http://127.0.0.1:${port}/dashboard/json`, { cache: 'no-store' });
      if (response.ok) return await response.json();
    } catch {
      // The next port may answer.
    }
  }
  return undefined;
}

interface Saved {
  id: string;
  name?: string;
  host?: string;
}

/** The saved connection that a host's name means: one of exactly that address or name, before one that begins so. */
export function matchConnectionForHost(
  host: string,
  { ssh = [], winrm = [] }: Partial<Record<'ssh' | 'winrm', readonly Saved[]>> = {},
): { kind: 'ssh' | 'winrm'; id: string } | undefined {
  const needle = host.trim().toLowerCase();
  if (!needle) return undefined;
  const [beginning] = needle.split(':');
  const isExact = (saved: Saved) => [saved.host, saved.name].some((text) => text?.toLowerCase() === needle);
  const beginsSo = (saved: Saved) => beginning !== '' && saved.host?.toLowerCase().startsWith(beginning);
  const ranked = [
    ['ssh', ssh.find(isExact)],
    ['winrm', winrm.find(isExact)],
    ['ssh', ssh.find(beginsSo)],
  ] as const;
  for (const [kind, saved] of ranked) if (saved) return { kind, id: saved.id };
  return undefined;
}

export function filterHostsByQuery<Row extends { name: string }>(
  hosts: readonly Row[],
  query: string,
): Row[] {
  const needle = query.trim().toLowerCase();
  return hosts.filter(({ name }) => name.toLowerCase().includes(needle));
}
