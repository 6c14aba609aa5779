import type { CloudProvider, CostBudget } from '../settings/settings.ts';

// What the observability services tell and the views show. Times are milliseconds since the epoch, and a
// figure that cannot be computed is absent.

/** What a machine has too little of when it stays high. */
export type Strain = 'cpu' | 'mem' | 'swap' | 'load';

export interface GoldenSignalReport {
  host: string;
  at: number;
  cpuPercent?: number;
  memPercent?: number;
  diskPercentMax?: number;
  /** Bytes a second, like the next. */
  netRxBps?: number;
  netTxBps?: number;
  latencyP50Ms?: number;
  latencyP95Ms?: number;
  latencyP99Ms?: number;
  /** From 0 to 1. */
  errorRate?: number;
  diskDaysToFull?: number;
  /** Percentage points a day, like the next. */
  cpuTrendPerDay?: number;
  memTrendPerDay?: number;
  /** The means of the last two minutes, in percent, for a machine that was watched so long. "load" is that of one core. */
  lasting?: Partial<Record<Strain, number>>;
}

export interface CapacityForecastRow {
  host: string;
  diskPercent?: number;
  daysToFull?: number;
}

export interface SloEvaluation {
  sloId: string;
  /** The share of good events. */
  sli?: number;
  total: number;
  good: number;
  /** From 0 to 1. */
  errorBudgetRemaining?: number;
  /** At 1 the errors use up exactly the budget. */
  burnRate?: number;
  fastBurning: boolean;
  at: number;
}

/** What is asked to learn whether something is alive. */
export interface Probe {
  kind: 'tcp' | 'ssh' | 'http' | 'command';
  /** A host, a URL or a command, as the kind needs it. */
  address: string;
  /** The port of "tcp" (22 by default) or the status code of "http" (200 by default). */
  expect?: number;
}

export interface WatchdogTarget extends Probe {
  id: string;
  name: string;
  /** So many failures in a row make the target "down". */
  downAfter: number;
  intervalMs: number;
}

export type WatchdogState = 'unknown' | 'up' | 'degraded' | 'down';

export interface WatchdogStatus {
  target: WatchdogTarget;
  state: WatchdogState;
  consecutiveFailures: number;
  lastProbeAt?: number;
  lastOkAt?: number;
  /** Of the last probe that succeeded. */
  lastLatencyMs?: number;
  lastError?: string;
}

export type SreIncidentStatus = 'open' | 'mitigated' | 'resolved';

export interface IncidentTimelineEvent {
  at: number;
  kind: string;
  text: string;
  actor?: string;
}

export interface SreIncident {
  id: string;
  title: string;
  /** "sev1" is the worst. */
  severity: string;
  status: SreIncidentStatus;
  affected: string[];
  /** Who detected it. */
  source: string;
  runbookPlaybookId?: string;
  createdAt: number;
  mitigatedAt?: number;
  resolvedAt?: number;
  /** The root cause. */
  rca?: string;
  /** The oldest first. */
  timeline: IncidentTimelineEvent[];
}

export interface TraceSummary {
  traceId: string;
  rootService: string;
  spanCount: number;
  /** From the earliest start to the latest end. */
  totalDurationMs: number;
  hasError: boolean;
  services: string[];
  at: number;
}

export interface ServiceStats {
  service: string;
  spanCount: number;
  errorCount: number;
  errorRate: number;
  p50Ms?: number;
  p95Ms?: number;
  p99Ms?: number;
  maxMs?: number;
}

export interface PageStats {
  page: string;
  sessions: number;
  p75LcpMs?: number;
  p75InpMs?: number;
  p75TtfbMs?: number;
  avgCls?: number;
  /** The share of views with script errors. */
  errorRate: number;
}

export interface ClusterHealth {
  context: string;
  totalPods: number;
  runningPods: number;
  notReadyPods: number;
  crashLoopPods: number;
  totalRestarts: number;
  nodesReady: number;
  nodesTotal: number;
  cpuUsagePercentOfLimit?: number;
  memUsagePercentOfLimit?: number;
}

export interface ModelSpend {
  model: string;
  usd: number;
  promptTokens: number;
  completionTokens: number;
}

export interface SpendSummary {
  totalUsd: number;
  promptTokens: number;
  completionTokens: number;
  /** The dearest first. */
  byModel: ModelSpend[];
}

export type BudgetAction = 'ok' | 'warn' | 'throttle' | 'deny';

export interface BudgetStatus {
  budget: CostBudget;
  spentUsd: number;
  capUsd: number;
  ratio: number;
  action: BudgetAction;
}

export interface CloudResource {
  /** The provider, the account and the provider's own id, joined by ":". */
  id: string;
  provider: CloudProvider;
  kind: 'instance' | 'vm';
  name: string;
  region?: string;
  /** In the provider's own words. */
  state?: string;
  machineType?: string;
  privateIp?: string;
  publicIp?: string;
  tags?: Record<string, string>;
  /** The provider's record as it came. */
  raw: unknown;
}

export interface CloudSummary {
  total: number;
  byProvider: Record<string, number>;
  byState: Record<string, number>;
  lastSyncAt: number | null;
}
