import type { MonitorMemoryInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../../util/present.ts';
import { percent } from '../looseValues.ts';

export function parseLinuxMeminfo(text: string): MonitorMemoryInfo | undefined {
  const bytes = new Map(
    Array.from(text.matchAll(/^(\w+):\s+(\d+)/gm), ([, key, kib]) => [key!, Number(kib) * 1024]),
  );
  const totalBytes = bytes.get('MemTotal');
  const freeBytes = bytes.get('MemFree');
  const availableBytes = bytes.get('MemAvailable') ?? freeBytes;
  if (totalBytes === undefined || availableBytes === undefined) return undefined;

  const usedBytes = Math.max(0, totalBytes - availableBytes);
  const cachedBytes = ['Cached', 'Buffers', 'SReclaimable'].reduce(
    (sum, key) => sum + (bytes.get(key) ?? 0),
    0,
  );
  const swapTotal = bytes.get('SwapTotal');
  const swapFree = bytes.get('SwapFree');
  return present({
    totalBytes,
    usedBytes,
    availableBytes,
    freeBytes,
    cachedBytes: cachedBytes || undefined,
    usagePercent: percent(usedBytes, totalBytes),
    swap:
      swapTotal && swapFree !== undefined
        ? { totalBytes: swapTotal, usedBytes: Math.max(0, swapTotal - swapFree) }
        : undefined,
  });
}
