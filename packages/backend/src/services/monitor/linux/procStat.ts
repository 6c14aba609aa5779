import type { MonitorCpuInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { present } from '../../../util/present.ts';
import { percent } from '../looseValues.ts';
import type { CpuCounters, MonitorSession } from '../MonitorSession.ts';

const CPU_LINE = /^cpu\d*((?: +\d+){7,})/gm;

const SINCE_BOOT: CpuCounters = {
  user: 0,
  nice: 0,
  system: 0,
  idle: 0,
  iowait: 0,
  irq: 0,
  softirq: 0,
  steal: 0,
};

/**
 * Reads how busy the processors were between the two readings that the text holds, or else since the session's previous
 * sample, and leaves the counters in the session for the next one. With nothing to compare them to, as when processors came
 * or went, they tell of the time since boot.
 */
export function parseProcStatForCpu(
  text: string,
  session: MonitorSession | undefined,
): MonitorCpuInfo | undefined {
  const readings = text
    .split(/^(?=cpu )/m)
    .map((reading) => Array.from(reading.matchAll(CPU_LINE), ([, numbers]) => readCounters(numbers!)))
    .filter((reading) => reading.length > 0);
  const counters = readings.at(-1);
  if (!counters) return undefined;
  const previous = readings.at(-2) ?? session?.previousCpuCounters;
  if (session) session.previousCpuCounters = counters;

  const [all, ...cores] = counters.map((current, index) =>
    shares(previous?.length === counters.length ? previous[index]! : SINCE_BOOT, current),
  );
  return present({
    usagePercent: all!.usage,
    corePercents: cores.map(({ usage }) => usage),
    logicalCoreCount: cores.length || undefined,
    userPercent: all!.user,
    systemPercent: all!.system,
    idlePercent: all!.idle,
  });
}

function readCounters(numbers: string): CpuCounters {
  const [user, nice, system, idle, iowait, irq, softirq, steal = 0] = numbers.trim().split(/\s+/).map(Number);
  return { user, nice, system, idle, iowait, irq, softirq, steal } as CpuCounters;
}

function shares(before: CpuCounters, now: CpuCounters) {
  const grown = (...names: (keyof CpuCounters)[]) =>
    names.reduce((sum, name) => sum + now[name] - before[name], 0);
  const idle = grown('idle', 'iowait');
  const total = idle + grown('user', 'nice', 'system', 'irq', 'softirq', 'steal');
  // The kernel may take back some of the time that it has counted as waiting.
  const share = (part: number) => Math.min(100, Math.max(0, percent(part, total)));
  return {
    usage: share(total - idle),
    user: share(grown('user', 'nice')),
    system: share(grown('system', 'irq', 'softirq')),
    idle: share(idle),
  };
}
