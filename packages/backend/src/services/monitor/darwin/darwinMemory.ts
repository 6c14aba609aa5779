import type { MonitorMemoryInfo, MonitorSwapInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../../util/present.ts';
import { asNumber, percent } from '../looseValues.ts';

const DEFAULT_PAGE_BYTES = 4096;
const UNITS = ['', 'K', 'M', 'G', 'T', 'P'];

/** Reads what `vm_stat` and `sysctl vm.swapusage` print. */
export function parseDarwinMemory(
  vmStat: string,
  totalBytes: number | undefined,
  swapUsage: string,
): MonitorMemoryInfo | undefined {
  if (!vmStat || totalBytes === undefined) return undefined;
  const pageBytes = Number(/page size of (\d+) bytes/i.exec(vmStat)?.[1] ?? DEFAULT_PAGE_BYTES);
  const pages = new Map(
    Array.from(vmStat.matchAll(/^(Pages [^:\n]+):\s+(\d+)/gm), ([, label, count]) => [label, Number(count)]),
  );
  const bytesOf = (label: string) => (pages.get(label) ?? 0) * pageBytes;

  const freeBytes = bytesOf('Pages free');
  const cachedBytes = bytesOf('Pages inactive') + bytesOf('Pages speculative');
  const availableBytes = freeBytes + cachedBytes;
  const usedBytes = Math.max(0, totalBytes - availableBytes);
  return present({
    totalBytes,
    usedBytes,
    availableBytes,
    freeBytes,
    cachedBytes,
    wiredBytes: bytesOf('Pages wired down') || undefined,
    compressedBytes: bytesOf('Pages occupied by compressor') || undefined,
    usagePercent: percent(usedBytes, totalBytes),
    swap: parseDarwinSwap(swapUsage),
  });
}

function parseDarwinSwap(text: string): MonitorSwapInfo | undefined {
  const totalBytes = parseHumanBytes(/total\s*=\s*([\d.]+[KMGTP]?)/i.exec(text)?.[1]);
  const usedBytes = parseHumanBytes(/used\s*=\s*([\d.]+[KMGTP]?)/i.exec(text)?.[1]);
  return totalBytes && usedBytes !== undefined ? { totalBytes, usedBytes } : undefined;
}

/** "2048.00M" as bytes. */
function parseHumanBytes(text = ''): number | undefined {
  const [, digits, unit = ''] = /^([\d.]+)(.?)/.exec(text) ?? [];
  const amount = asNumber(digits);
  return amount && Math.round(amount * 1024 ** UNITS.indexOf(unit.toUpperCase()));
}
