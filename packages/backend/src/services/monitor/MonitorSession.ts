import type { MonitorPlatform } from '@tovrel/shared/terminals/resourceMonitor.ts';

/** The sampling of one machine, shared by every tab that reaches it. */
export interface MonitorSession {
  /** The machine's identity. */
  readonly sourceKey: string;
  /** The tab through which samples are taken; it need not be an owner any more. */
  sourceTerminalId: string;
  readonly intervalMs: number;
  /** The tabs that receive samples, in the order of their joining, each with those who asked for it. */
  readonly ownerIdsByTerminalId: Map<string, Set<string>>;
  inFlight: boolean;
  readonly timer: NodeJS.Timeout;
  lastCollectAt?: number;
  /** The platform behind the source tab. */
  targetPlatform?: MonitorPlatform;
  previousCpuCounters?: CpuCounters[];
  /** The processor time of a Linux machine's processes, as it is handed back to the machine. */
  previousProcessTimes?: string;
  previousNetCounters?: Map<string, NetCounters>;
  /** When the last successful sample was begun. */
  previousSampleTime?: number;
}

/** One line of /proc/stat, in clock ticks since boot. */
export interface CpuCounters {
  user: number;
  nice: number;
  system: number;
  idle: number;
  iowait: number;
  irq: number;
  softirq: number;
  steal: number;
}

/** Bytes since the interface came up. */
export interface NetCounters {
  rxBytes: number;
  txBytes: number;
}
