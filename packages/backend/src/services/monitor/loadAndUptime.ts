import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { asNumber } from './looseValues.ts';

type LoadAverage = ResourceMonitorSnapshot['loadAverage'];

/** Reads /proc/loadavg. */
export function parseLoadAvg(text: string): LoadAverage {
  return firstThree(text.split(/\s+/));
}

/** Reads `sysctl -n vm.loadavg`, whose numbers stand in braces. */
export function parseDarwinLoadAvg(text: string): LoadAverage {
  return firstThree(text.match(/[-+]?\d+(\.\d+)?/g) ?? []);
}

function firstThree(texts: readonly string[]): LoadAverage {
  const [one, five, fifteen] = texts.slice(0, 3).map(asNumber);
  if (one === undefined || five === undefined || fifteen === undefined) return undefined;
  return [one, five, fifteen];
}

/** Reads /proc/uptime. */
export function parseUptime(text: string): number | undefined {
  return asNumber(/^[\d.]+/.exec(text)?.[0]);
}

/** Reads `sysctl -n kern.boottime`. */
export function parseDarwinBootTime(text: string): number | undefined {
  const bootTime = /\bsec\s*=\s*(\d+)/.exec(text)?.[1];
  return bootTime === undefined ? undefined : Math.max(0, Math.floor(Date.now() / 1000) - Number(bootTime));
}
