import type { NetCounters } from '../MonitorSession.ts';

const INTERFACE_LINE = /^([^:]+):\s*(\d+(?:\s+\d+){8,})/;

/** The byte counters of /proc/net/dev by interface. */
export function parseLinuxNetDev(text: string): Map<string, NetCounters> {
  const counters = new Map<string, NetCounters>();
  for (const line of text.split('\n').slice(2)) {
    const [, prefix = '', columns = ''] = INTERFACE_LINE.exec(line) ?? [];
    const name = prefix.trim();
    if (!name || name === 'lo') continue;
    const numbers = columns.split(/\s+/).map(Number);
    counters.set(name, { rxBytes: numbers[0]!, txBytes: numbers[8]! });
  }
  return counters;
}
