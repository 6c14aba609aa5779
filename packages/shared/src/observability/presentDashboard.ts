import type {
  DashboardExtras,
  DashboardFleet,
  DashboardPresentation,
  DashboardSection,
  EmptySectionHint,
} from './dashboard.ts';
import { rankSituation, situationHeadline } from './dashboardSituation.ts';
import { collectWork } from './dashboardWork.ts';

/** What a section says in place of rows: why it is empty, and what would fill it. */
export const EMPTY_SECTION_TEXTS: Readonly<Record<DashboardSection, string>> = {
  hosts:
    'No hosts reporting yet. Open a terminal so Monitor can collect CPU/mem/disk, or add a watchdog target.',
  slos: 'No SLOs defined yet. Define an SLO to track error budget and burn rate.',
  uptime: 'No watchdog targets yet. Uptime probes appear here once a host is watched.',
  incidents: 'No open incidents.',
  apm: 'No APM spans ingested yet. Model calls and OTLP spans appear here when tracing is on.',
  dem: 'No RUM sessions yet. Core Web Vitals appear after DEM beacons are ingested.',
  clusters: 'No Kubernetes clusters reporting yet. Run collect_infra / kubectl ingest to populate.',
  capacity: 'No capacity forecast yet. Disk-days-to-full needs Monitor disk samples.',
};

/** What the figures mean for whoever looks at them. */
export function presentDashboard(fleet: DashboardFleet, extras: DashboardExtras = {}): DashboardPresentation {
  const situation = rankSituation(fleet, extras);
  return {
    situation,
    headline: situationHeadline(situation),
    work: collectWork(extras),
    empty: dashboardEmptyHints(fleet),
  };
}

export function dashboardEmptyHints(fleet: DashboardFleet): EmptySectionHint[] {
  const hint = (section: DashboardSection, ...lists: unknown[][]) =>
    emptyHint(
      section,
      lists.some((rows) => rows.length > 0),
      EMPTY_SECTION_TEXTS[section],
    );
  return [
    hint('hosts', fleet.hosts),
    hint('slos', fleet.slos),
    hint('uptime', fleet.uptime),
    hint('incidents', fleet.incidents),
    hint('apm', fleet.apm.bottleneckServices, fleet.apm.slowestTraces),
    hint('dem', fleet.dem.slowestPages),
    hint('clusters', fleet.clusters),
    hint('capacity', fleet.capacity),
  ].filter((found) => found !== undefined);
}

export function emptyHint(
  section: DashboardSection,
  hasRows: boolean,
  message: string,
): EmptySectionHint | undefined {
  return hasRows ? undefined : { section, message };
}
