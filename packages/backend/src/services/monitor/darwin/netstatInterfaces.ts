import { asNumber } from '../looseValues.ts';
import type { NetCounters } from '../MonitorSession.ts';

/** The byte counters of `netstat -ibn` by interface; only the rows of the links themselves count. */
export function parseDarwinNetstatInterfaces(text: string): Map<string, NetCounters> {
  const counters = new Map<string, NetCounters>();
  for (const line of text.split('\n').slice(1)) {
    const fields = line.trim().split(/\s+/);
    const name = fields[0]!.replace(/\*$/, '');
    if (fields.length < 10 || name === 'lo0' || !fields[2]!.startsWith('<Link#')) continue;
    // Counted from the end, because only some links have an address column.
    const rxBytes = asNumber(fields.at(-5));
    const txBytes = asNumber(fields.at(-2));
    if (rxBytes !== undefined && txBytes !== undefined) counters.set(name, { rxBytes, txBytes });
  }
  return counters;
}
