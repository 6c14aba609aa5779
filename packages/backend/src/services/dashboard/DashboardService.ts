import type {
  DashboardExtras,
  DashboardFleet,
  DashboardHost,
  DashboardState,
} from '@tovrel/shared/observability/dashboard.ts';
import { isSilent } from '@tovrel/shared/observability/dashboardSituation.ts';
import type {
  GoldenSignalReport,
  SreIncidentStatus,
  WatchdogStatus,
} from '@tovrel/shared/observability/observability.ts';
import { presentDashboard } from '@tovrel/shared/observability/presentDashboard.ts';
import type { SpanLedger } from '../apm/SpanLedger.ts';
import type { RumLedger } from '../dem/RumLedger.ts';
import type { InfraMonitor } from '../infra/InfraMonitor.ts';
import type { GoldenSignals } from '../sre/GoldenSignals.ts';
import type { IncidentLedger } from '../sre/IncidentLedger.ts';
import type { SloService } from '../sre/SloService.ts';
import type { UptimeWatchdog } from '../sre/UptimeWatchdog.ts';

const DEFAULT_SECTION_LIMIT = 10;

export interface MachineTab {
  id: string;
  title: string;
  /** The same for all tabs of one machine. */
  machine: string;
}

export interface DashboardServiceOptions {
  goldenSignals: Pick<GoldenSignals, 'reportAll' | 'capacityForecast'>;
  uptimeWatchdog: Pick<UptimeWatchdog, 'allStatus'>;
  sloService: Pick<SloService, 'evaluateAll'>;
  incidentLedger: Pick<IncidentLedger, 'list'>;
  spanLedger?: Pick<SpanLedger, 'bottleneckServices' | 'slowestTraces'>;
  rumLedger?: Pick<RumLedger, 'slowestPages' | 'poorPages'>;
  infraMonitor?: Pick<InfraMonitor, 'clusters_'>;
  getExtras?(): DashboardExtras | undefined;
  /** The tabs by whose ids machines are known, in their order. */
  getTabs?(): readonly MachineTab[];
  now?(): number;
  /** The most rows of incidents, traces, services, pages and clusters. */
  sectionLimit?: number;
}

/** Assembles the dashboard's document. It keeps nothing: every call reads its sources afresh. */
export class DashboardService {
  readonly #sources: DashboardServiceOptions;

  constructor(sources: DashboardServiceOptions) {
    this.#sources = sources;
  }

  async state({ incidentStatus }: { incidentStatus?: SreIncidentStatus } = {}): Promise<DashboardState> {
    const fleet = await this.#fleet(incidentStatus || 'open');
    return { ...fleet, ...presentDashboard(fleet, this.#extras()) };
  }

  /** The state in one line. */
  async summary(): Promise<string> {
    const { hosts, uptime, incidents, slos } = await this.#fleet('open');
    const counted = (rows: unknown[], what: string) =>
      rows.length > 0 ? `${rows.length} ${what}` : undefined;
    return [
      `${hosts.length} hosts`,
      ...['down', 'degraded'].map((word) =>
        counted(
          uptime.filter(({ state }) => state === word),
          word,
        ),
      ),
      counted(incidents, incidents.length === 1 ? 'open incident' : 'open incidents') ?? 'no open incidents',
      counted(
        slos.filter((slo) => slo.fastBurning),
        'SLO fast-burning',
      ) ?? 'SLOs healthy',
    ]
      .filter(Boolean)
      .join(' · ');
  }

  async #fleet(status: SreIncidentStatus): Promise<DashboardFleet> {
    const { goldenSignals, uptimeWatchdog, sloService, incidentLedger } = this.#sources;
    const { spanLedger, rumLedger, infraMonitor, now = Date.now } = this.#sources;
    const { sectionLimit = DEFAULT_SECTION_LIMIT } = this.#sources;
    const cut = <Row>(rows: Row[] = []) => rows.slice(0, sectionLimit);
    const uptime = uptimeWatchdog.allStatus();
    const tabs = this.#sources.getTabs?.() ?? [];
    const reports = oneOfEachMachine(goldenSignals.reportAll(), tabs);
    const shown = new Set(reports.map(({ host }) => host));
    const slos = await sloService.evaluateAll();
    return {
      at: now(),
      hosts: hostRows(reports, uptime),
      hostNames: Object.fromEntries(tabs.map(({ id, title }) => [id, title])),
      slos,
      uptime,
      incidents: cut(incidentLedger.list({ status })),
      apm: {
        bottleneckServices: cut(spanLedger?.bottleneckServices()),
        slowestTraces: cut(spanLedger?.slowestTraces(sectionLimit)),
      },
      dem: {
        slowestPages: cut(rumLedger?.slowestPages(sectionLimit)),
        poorPages: cut(rumLedger?.poorPages()),
      },
      clusters: cut(infraMonitor?.clusters_()),
      capacity: goldenSignals.capacityForecast().filter(({ host }) => shown.has(host)),
    };
  }

  #extras(): DashboardExtras | undefined {
    try {
      return this.#sources.getExtras?.();
    } catch {
      // The fleet matters more than the list of our own work.
      return undefined;
    }
  }
}

/** Otherwise a second tab would make two hosts of one, and each of its troubles two. The first that has figures stays. */
function oneOfEachMachine(reports: GoldenSignalReport[], tabs: readonly MachineTab[]): GoldenSignalReport[] {
  const byTab = new Map(reports.map((golden) => [golden.host, golden]));
  const monitored = tabs.filter(({ id }) => byTab.has(id));
  for (const ofMachine of Map.groupBy(monitored, ({ machine }) => machine).values()) {
    const shown = ofMachine.find(({ id }) => !isSilent({ golden: byTab.get(id) })) ?? ofMachine[0];
    for (const tab of ofMachine) if (tab !== shown) byTab.delete(tab.id);
  }
  return [...byTab.values()];
}

function hostRows(reports: GoldenSignalReport[], statuses: WatchdogStatus[]): DashboardHost[] {
  const rows = new Map<string, DashboardHost>(
    reports.map((golden) => [golden.host, { host: golden.host, golden }]),
  );
  for (const uptime of statuses) {
    const host = uptime.target.name;
    rows.set(host, { host, ...rows.get(host), uptime });
  }
  return [...rows.values()];
}
