/** The channel on which every sample of a monitored machine is published. */
export const MONITOR_SNAPSHOT = 'monitor:snapshot';

export type MonitorPlatform = 'linux' | 'darwin' | 'windows' | 'unknown';

/** One sample of one machine, addressed to one tab. Parts that the machine could not tell are absent. */
export interface ResourceMonitorSnapshot {
  /** When the sample was begun, in milliseconds since the epoch. */
  timestamp: number;
  terminalId: string;
  system?: MonitorSystemInfo;
  /** Over 1, 5 and 15 minutes. */
  loadAverage?: [number, number, number];
  cpu?: MonitorCpuInfo;
  memory?: MonitorMemoryInfo;
  /** The fullest in bytes first. */
  disks?: MonitorDiskInfo[];
  gpus?: MonitorGpuInfo[];
  network?: MonitorNetworkInterface[];
  /** The busiest and the largest ones only. */
  processes?: MonitorProcessInfo[];
  /** The most telling ones only. */
  networkConnections?: MonitorNetworkConnection[];
  uptimeSeconds?: number;
  /** Why there is no sample. */
  error?: string;
}

export interface MonitorSystemInfo {
  /** The tab's connection type. */
  connectionType: string;
  platform: MonitorPlatform;
  hostname?: string;
  osName?: string;
  release?: string;
  arch?: string;
  shell?: string;
}

export interface MonitorCpuInfo {
  usagePercent: number;
  /** One a logical processor. */
  corePercents?: number[];
  logicalCoreCount?: number;
  userPercent?: number;
  systemPercent?: number;
  idlePercent?: number;
  modelName?: string;
}

export interface MonitorMemoryInfo {
  totalBytes: number;
  usedBytes: number;
  availableBytes: number;
  freeBytes?: number;
  cachedBytes?: number;
  wiredBytes?: number;
  compressedBytes?: number;
  usagePercent: number;
  swap?: MonitorSwapInfo;
}

export interface MonitorSwapInfo {
  totalBytes: number;
  usedBytes: number;
}

export interface MonitorDiskInfo {
  filesystem: string;
  mountPoint: string;
  totalBytes: number;
  usedBytes: number;
  availableBytes: number;
  usagePercent: number;
}

export interface MonitorGpuInfo {
  name?: string;
  /** 0 when unknown, like the two amounts below. */
  utilizationPercent: number;
  memoryUsedMiB: number;
  memoryTotalMiB: number;
  memoryUsagePercent?: number;
  /** How busy the memory controller is. */
  memoryUtilizationPercent?: number;
  sharedMemoryUsedMiB?: number;
  temperatureC?: number;
  powerUsageWatts?: number;
  powerLimitWatts?: number;
  powerState?: string;
  memoryClockMHz?: number;
}

export interface MonitorNetworkInterface {
  interface: string;
  rxBytesPerSec: number;
  txBytesPerSec: number;
}

export interface MonitorProcessInfo {
  pid: number;
  name: string;
  user?: string;
  cpuPercent?: number;
  memoryBytes?: number;
  /** The command line. */
  command?: string;
  /** The program's file. */
  path?: string;
  state?: string;
}

/** A listening socket with the connections that came in through it, or a group of other connections. */
export interface MonitorNetworkConnection {
  protocol: 'tcp' | 'udp';
  localAddress: string;
  localPort?: number;
  state?: string;
  isListening: boolean;
  pid?: number;
  processName?: string;
  user?: string;
  remoteHostCount: number;
  connectionCount: number;
}
