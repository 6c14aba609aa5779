/*
 * Turns raw figures of a sample into the texts that the monitor shows, and holds the small
 * percentage sums that go with them. The functions are pure, apart from the clock that formatAge
 * reads by default. Missing input is expected: byte amounts and rates fall back to 0, other
 * figures to the absent mark or to undefined.
 */
import type { MonitorPlatform } from '@tovrel/shared/terminals/resourceMonitor.ts';

/** What stands for a value that the machine has not told. */
export const ABSENT = '--';

/**
 * Rejects NaN and the infinities as well as undefined, and converts nothing.
 */
export const isNumber = (value: number | undefined): value is number => Number.isFinite(value);

/** The parts that there are, with dots between them. */
export function dotted(...parts: (string | false | undefined)[]): string {
  // Empty strings go too, so the result is '' when no part is left, and callers can add a fallback
  // with `||`.
  return parts.filter(Boolean).join(' · ');
}

/** The unit is chosen before the figure is rounded. */
function inUnits(amount: number, units: readonly string[]): string {
  // Needs at least 1024, or no unit is found. 1536 gives index 0 and "1.5 KB"; 1048575 is still
  // below the MB step and reads "1024.0 KB". Beyond the last unit the figure just grows.
  const step = units.findLastIndex((_, index) => amount >= 1024 ** (index + 1));
  return `${(amount / 1024 ** (step + 1)).toFixed(1)} ${units[step]}`;
}

export function formatBytes(bytes = 0): string {
  // NaN fails the comparison and becomes 0 through `||`; negative amounts are raised to 0.
  return bytes >= 1024 ? inUnits(bytes, ['KB', 'MB', 'GB', 'TB']) : `${Math.max(bytes || 0, 0)} B`;
}

export function formatBytesPerSec(rate = 0): string {
  return rate >= 1024 ? inUnits(rate, ['KB/s', 'MB/s', 'GB/s']) : `${rate > 0 ? Math.round(rate) : 0} B/s`;
}

export function formatMiB(mebibytes: number): string {
  return formatBytes(isNumber(mebibytes) ? mebibytes * 1024 ** 2 : 0);
}

export function formatUsage(amounts: { usedBytes: number; totalBytes: number } | undefined): string {
  return `${formatBytes(amounts?.usedBytes)} / ${formatBytes(amounts?.totalBytes)}`;
}

/** Where the line is too short for both rates, it breaks between them. */
export function formatTraffic({
  rxBytesPerSec,
  txBytesPerSec,
}: {
  rxBytesPerSec: number;
  txBytesPerSec: number;
}): string {
  // Spaces inside each half become non-breaking before the join, so the joining space is the one
  // place where the line can break.
  return [`↓ ${formatBytesPerSec(rxBytesPerSec)} ·`, `↑ ${formatBytesPerSec(txBytesPerSec)}`]
    .map((rate) => rate.replaceAll(' ', '\u00a0'))
    .join(' ');
}

export function formatPercent(percent: number | undefined): string {
  return isNumber(percent) ? `${percent.toFixed(1)}%` : ABSENT;
}

function withUnit(value: number | undefined, unit: string): string {
  // Whole numbers lose the decimal: 120 gives "120 W", 120.5 gives "120.5 W".
  return isNumber(value) ? `${value.toFixed(Number.isInteger(value) ? 0 : 1)} ${unit}` : ABSENT;
}

export const formatWatts = (watts: number | undefined) => withUnit(watts, 'W');
export const formatMHz = (megahertz: number | undefined) => withUnit(megahertz, 'MHz');

export function formatLoads(loads: readonly number[], separator = ' / '): string {
  return loads.map((load) => load.toFixed(2)).join(separator);
}

export function formatUptime(seconds: number | undefined): string {
  if (!isNumber(seconds)) return ABSENT;
  // 93784 seconds give "1d 2h 3m". The rest below a minute is dropped, so 59 seconds read "0m".
  const days = Math.floor(seconds / 86_400);
  const hours = Math.floor((seconds % 86_400) / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  if (days > 0) return `${days}d ${hours}h ${minutes}m`;
  return hours > 0 ? `${hours}h ${minutes}m` : `${minutes}m`;
}

export function formatAge(time: number | undefined, now = Date.now()): string {
  // Times are in milliseconds, and 0 counts as missing. A time ahead of the clock gives a negative
  // age and reads "now".
  if (!time) return ABSENT;
  return now - time < 1000 ? 'now' : `${Math.floor((now - time) / 1000)}s ago`;
}

const PLATFORM_NAMES: Record<MonitorPlatform, string> = {
  darwin: 'macOS',
  windows: 'Windows',
  linux: 'Linux',
  unknown: 'Unknown',
};

export function formatPlatform(platform: MonitorPlatform = 'unknown'): string {
  return PLATFORM_NAMES[platform];
}

export function clampPercent(percent: number | undefined): number {
  return isNumber(percent) ? Math.min(100, Math.max(0, percent)) : 0;
}

/** Nothing where there is no whole. */
export function percentOf(part: number | undefined, whole: number | undefined): number | undefined {
  // The result is not limited to 100. A whole of 0 would give NaN or Infinity, hence undefined.
  return isNumber(part) && isNumber(whole) && whole > 0 ? (part / whole) * 100 : undefined;
}
