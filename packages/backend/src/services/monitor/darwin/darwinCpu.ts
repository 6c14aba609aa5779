import type { MonitorCpuInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../../util/present.ts';
import { asNumber, roundToTenth } from '../looseValues.ts';
import type { DarwinHardware } from './darwinHardware.ts';

/** Reads the line in which `top` sums up how busy the processors are. */
export function parseDarwinCpu(
  text: string,
  { logicalCoreCount, modelName }: DarwinHardware,
): MonitorCpuInfo | undefined {
  const line = text.split('\n').find((candidate) => candidate.trim().startsWith('CPU usage')) ?? '';
  // Looking behind keeps the search from beginning anew at each digit of a long number.
  const labeledPercent = (pattern: RegExp) => {
    const share = asNumber(pattern.exec(line)?.[1]);
    return share && roundToTenth(share);
  };
  const idlePercent = labeledPercent(/(?<![\d.])([\d.]+)%\s+idle/i);
  if (idlePercent === undefined) return undefined;
  return present({
    usagePercent: Math.max(0, roundToTenth(100 - idlePercent)),
    logicalCoreCount,
    userPercent: labeledPercent(/(?<![\d.])([\d.]+)%\s+user/i),
    systemPercent: labeledPercent(/(?<![\d.])([\d.]+)%\s+sys/i),
    idlePercent,
    modelName,
  });
}
