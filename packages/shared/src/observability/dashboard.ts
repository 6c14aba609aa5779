import type { AgentRunRecord } from '../chat/agentRuns.ts';
import type {
  CapacityForecastRow,
  ClusterHealth,
  GoldenSignalReport,
  PageStats,
  ServiceStats,
  SloEvaluation,
  SreIncident,
  TraceSummary,
  WatchdogStatus,
} from './observability.ts';

export interface DashboardHost {
  host: string;
  golden?: GoldenSignalReport;
  uptime?: WatchdogStatus;
}

/** What is measured, before anything is concluded from it. */
export interface DashboardFleet {
  at: number;
  hosts: DashboardHost[];
  /** What the tabs are called by whose ids machines are known. */
  hostNames?: Readonly<Record<string, string>>;
  slos: SloEvaluation[];
  uptime: WatchdogStatus[];
  incidents: SreIncident[];
  apm: { bottleneckServices: ServiceStats[]; slowestTraces: TraceSummary[] };
  dem: { slowestPages: PageStats[]; poorPages: PageStats[] };
  clusters: ClusterHealth[];
  capacity: CapacityForecastRow[];
}

export interface DashboardAction {
  type: 'open-host' | 'open-chat' | 'open-connections';
  /** A host, a chat session or a section of the connection manager, as the type needs it. */
  target?: string;
  label: string;
}

export type SituationSeverity = 'critical' | 'warning' | 'info';

export interface SituationItem {
  id: string;
  severity: SituationSeverity;
  kind:
    | 'host-down'
    | 'host-degraded'
    | 'incident'
    | 'slo-burn'
    | 'disk-full'
    | 'host-overloaded'
    | 'cluster-unhealthy'
    | 'playbook-failed'
    | 'task-failed'
    | 'agent-failed'
    | 'all-clear';
  title: string;
  detail: string;
  action?: DashboardAction;
}

export interface WorkItem {
  id: string;
  kind: 'playbook' | 'trigger' | 'scheduled-task' | 'agent-run';
  name: string;
  /** Null when the outcome is not known, or there is none. */
  ok: boolean | null;
  /** An ISO 8601 text for playbooks and scheduled tasks, else milliseconds since the epoch. */
  at?: string | number;
  detail: string;
  action: DashboardAction;
}

export type DashboardWork = Record<'playbooks' | 'triggers' | 'scheduledTasks' | 'agentRuns', WorkItem[]>;

export type DashboardSection = Exclude<keyof DashboardFleet, 'at' | 'hostNames'>;

export interface EmptySectionHint {
  section: DashboardSection;
  message: string;
}

export interface DashboardPresentation {
  /** The worst first; never empty. */
  situation: SituationItem[];
  headline: string;
  work: DashboardWork;
  empty: EmptySectionHint[];
}

/** The one document that every dashboard shows. */
export interface DashboardState extends DashboardFleet, DashboardPresentation {}

/** What the HTTP routes answer: a host that is still starting has no presentation. */
export type ServedDashboardState = DashboardFleet & Partial<DashboardPresentation>;

/** What the system itself has done lately. */
export interface DashboardExtras {
  playbooks?: readonly { id: string; name: string; lastRunAt?: string; lastRunOk?: boolean }[];
  scheduledTasks?: readonly {
    id: string;
    name: string;
    enabled?: boolean;
    lastRunAt?: string;
    lastRunOk?: boolean;
  }[];
  triggers?: readonly {
    id: string;
    name: string;
    enabled?: boolean;
    kind?: string;
    lastFiredAt?: number;
    fireCount?: number;
  }[];
  agentRuns?: readonly Pick<
    AgentRunRecord,
    'runId' | 'sessionId' | 'status' | 'error' | 'startedAt' | 'endedAt' | 'inputPreview'
  >[];
}

export function emptyFleet(at: number): DashboardFleet {
  return {
    at,
    hosts: [],
    slos: [],
    uptime: [],
    incidents: [],
    apm: { bottleneckServices: [], slowestTraces: [] },
    dem: { slowestPages: [], poorPages: [] },
    clusters: [],
    capacity: [],
  };
}
