/*
 * Derives the labels, percentages and texts for one GPU, whose driver may report only some of the
 * figures. Each function takes the whole GPU record and picks what it needs, and the pieces that
 * are absent drop out through dotted.
 */
import type { MonitorGpuInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import {
  ABSENT,
  dotted,
  formatMHz,
  formatMiB,
  formatPercent,
  formatWatts,
  isNumber,
  percentOf,
} from './format.ts';

export function gpuLabel({ name }: MonitorGpuInfo, index: number): string {
  // The number is the place in the rows shown, counted from 1.
  return name || `GPU ${index + 1}`;
}

export function resolveGpuMemoryUsagePercent(gpu: MonitorGpuInfo): number | undefined {
  // A reported percentage wins; otherwise 2048 of 8192 MiB gives 25, and a total of 0 gives
  // undefined.
  return isNumber(gpu.memoryUsagePercent)
    ? gpu.memoryUsagePercent
    : percentOf(gpu.memoryUsedMiB, gpu.memoryTotalMiB);
}

export function resolveGpuPowerUsagePercent(gpu: MonitorGpuInfo): number | undefined {
  return percentOf(gpu.powerUsageWatts, gpu.powerLimitWatts);
}

export function formatGpuMemoryFootprint({
  memoryUsedMiB,
  memoryTotalMiB,
  sharedMemoryUsedMiB = 0,
}: MonitorGpuInfo): string {
  // With a total it reads "VRAM 2.0 GB / 8.0 GB", without one "VRAM 512.0 MB used". If nothing is
  // used either, only shared memory can appear, and the last text stands in when that is 0 too.
  const used = `VRAM ${formatMiB(memoryUsedMiB)}`;
  const own =
    memoryTotalMiB > 0 ? `${used} / ${formatMiB(memoryTotalMiB)}` : memoryUsedMiB > 0 && `${used} used`;
  return (
    dotted(own, sharedMemoryUsedMiB > 0 && `shared ${formatMiB(sharedMemoryUsedMiB)}`) || 'VRAM unavailable'
  );
}

export function formatGpuTemperature({ temperatureC }: MonitorGpuInfo): string | false {
  return isNumber(temperatureC) && `${temperatureC}°C`;
}

export function formatGpuCompactValue(gpu: MonitorGpuInfo): string {
  const memory = resolveGpuMemoryUsagePercent(gpu);
  const controller =
    isNumber(gpu.memoryUtilizationPercent) && `MEM ${formatPercent(gpu.memoryUtilizationPercent)}`;
  // The MEM figure steps in only when no share of VRAM can be worked out. A draw of 0 W is still a
  // number and is shown.
  return dotted(
    `GPU ${formatPercent(gpu.utilizationPercent)}`,
    memory === undefined ? controller : `VRAM ${formatPercent(memory)}`,
    isNumber(gpu.powerUsageWatts) && formatWatts(gpu.powerUsageWatts),
    formatGpuTemperature(gpu),
  );
}

export function formatGpuPowerFootprint({ powerUsageWatts, powerLimitWatts = 0 }: MonitorGpuInfo): string {
  // A limit of 0 or none leaves the draw alone: "120.5 W" instead of "120.5 W / 250 W".
  if (!isNumber(powerUsageWatts)) return ABSENT;
  return formatWatts(powerUsageWatts) + (powerLimitWatts > 0 ? ` / ${formatWatts(powerLimitWatts)}` : '');
}

export function formatGpuSupplemental({ powerState, memoryClockMHz }: MonitorGpuInfo): string {
  // Can be an empty string, on which GpuBlock relies for its fallback.
  return dotted(powerState, isNumber(memoryClockMHz) && `MEMCLK ${formatMHz(memoryClockMHz)}`);
}
