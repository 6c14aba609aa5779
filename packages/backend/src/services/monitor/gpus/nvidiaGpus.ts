import type { MonitorGpuInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../../util/present.ts';
import { asNumber, percent } from '../looseValues.ts';

export const NVIDIA_QUERY_ARGUMENTS = [
  '--query-gpu=name,utilization.gpu,memory.used,memory.total,utilization.memory,temperature.gpu',
  '--format=csv,noheader,nounits',
];

export const NVIDIA_GPU_COMMAND = `if command -v nvidia-smi >/dev/null 2>&1; then nvidia-smi ${NVIDIA_QUERY_ARGUMENTS.join(' ')}; fi`;

/** Cards that cannot tell their load or memory are left out, and so are lines of other tools. */
export function parseNvidiaSmiOutput(text: string): MonitorGpuInfo[] {
  return text.split('\n').flatMap((line) => {
    const [name, ...numbers] = line.split(',').map((field) => field.trim());
    const [utilizationPercent, memoryUsedMiB, memoryTotalMiB, fourth, fifth] = numbers.map(asNumber);
    if (utilizationPercent === undefined || memoryUsedMiB === undefined || memoryTotalMiB === undefined) {
      return [];
    }
    return present({
      name: name || undefined,
      utilizationPercent,
      memoryUsedMiB,
      memoryTotalMiB,
      memoryUsagePercent: memoryTotalMiB > 0 ? percent(memoryUsedMiB, memoryTotalMiB) : undefined,
      memoryUtilizationPercent: fourth,
      temperatureC: numbers.length > 4 ? fifth : fourth,
    });
  });
}
