/*
 * Creates the ledgers and wires the services around them into one object. The metrics ledger is
 * shared by the golden signals, the anomaly detector and the early warnings, while the watchdog's
 * reaction gets the incident ledger and the alert service. The dashboard receives callbacks for
 * its extras, tabs and incidents, and the live hub takes its state from that dashboard.
 */
import type { DashboardExtras } from '@tovrel/shared/observability/dashboard.ts';
import type { AlertChannel } from '@tovrel/shared/operations/alerts.ts';
import { SpanLedger } from '../../apm/SpanLedger.ts';
import { DashboardService } from '../../dashboard/DashboardService.ts';
import { RumLedger } from '../../dem/RumLedger.ts';
import { EtwService } from '../../etw/EtwService.ts';
import { InfraMonitor } from '../../infra/InfraMonitor.ts';
import { LiveDashboardHub } from '../../liveui/LiveDashboardHub.ts';
import { AnomalyDetector } from '../../predictive/AnomalyDetector.ts';
import { EarlyWarningService } from '../../predictive/EarlyWarningService.ts';
import { warningAlert } from '../../predictive/warningAlert.ts';
import { AlertService } from '../../sre/AlertService.ts';
import { GoldenSignals } from '../../sre/GoldenSignals.ts';
import { IncidentLedger } from '../../sre/IncidentLedger.ts';
import { MetricsLedger } from '../../sre/MetricsLedger.ts';
import { MonitorStatusService } from '../../sre/MonitorStatusService.ts';
import { SloService } from '../../sre/SloService.ts';
import { UptimeWatchdog } from '../../sre/UptimeWatchdog.ts';
import { watchdogReaction } from '../../sre/watchdogReaction.ts';
import { LlmTraceRecorder } from '../LlmTraceRecorder.ts';
import { reportedIncidents } from './reportedIncidents.ts';
import type { Surroundings } from './Surroundings.ts';

const RUNS_ON_DASHBOARD = 12;

export type Telemetry = ReturnType<typeof buildTelemetry>;

/** The ledgers, what raises alerts from them, and the dashboard over all of it. */
export function buildTelemetry(host: Surroundings, channels: readonly AlertChannel[]) {
  const { log, guarded } = host;
  const metricsLedger = new MetricsLedger();
  const incidentLedger = new IncidentLedger();
  // Hand over this very array and not a copy: `createObservability` passes the one that the alert
  // channel refresh is given later, and a copy made here would cut that link.
  const alertService = new AlertService({ channels });
  // Spread into the dashboard and into the result, so both hold the same instances.
  const shown = {
    goldenSignals: new GoldenSignals({ ledger: metricsLedger }),
    sloService: new SloService({ source: { count: () => ({ good: 0, total: 0 }) } }),
    uptimeWatchdog: new UptimeWatchdog({
      onTransition: watchdogReaction({ alertService, incidentLedger, log }),
    }),
    incidentLedger,
    spanLedger: new SpanLedger(),
    rumLedger: new RumLedger(),
    infraMonitor: new InfraMonitor(),
  };
  const dashboard = new DashboardService({
    ...shown,
    incidentLedger: {
      // Replaces the plain ledger of `shown` for the dashboard alone. Reported incidents are
      // appended at each call and not stored, so users of the returned `incidentLedger`, such as
      // the plugins, see none of them.
      list: (filter) => [...incidentLedger.list(filter), ...reportedIncidents(host, filter?.status)],
    },
    getExtras: () => readExtras(host),
    getTabs: () =>
      host.terminalService.getDisplayTerminals().map(({ id, title }) => {
        return { id, title, machine: host.resourceMonitorService.resolveSourceKey(id) };
      }),
  });
  const anomalyDetector = new AnomalyDetector(metricsLedger);
  const llmTrace = new LlmTraceRecorder();
  // The same span ledger that the dashboard gets, so the recorder needs it before any model call
  // is traced.
  llmTrace.setSpanLedger(shown.spanLedger);
  return {
    metricsLedger,
    alertService,
    ...shown,
    etwService: new EtwService(),
    dashboard,
    liveDashboard: new LiveDashboardHub({ getState: () => dashboard.state() }),
    anomalyDetector,
    earlyWarning: new EarlyWarningService({
      ledger: metricsLedger,
      anomalyDetector,
      // `guarded` only wraps the work in a function; the call at the end is what fires the alert.
      onWarning: (warning) => guarded('early warning', () => alertService.fire(warningAlert(warning)))(),
    }),
    llmTrace,
    monitorStatus: new MonitorStatusService(host.resourceMonitorService, host.terminalService),
  };
}

/** The presentation copies the few members that it shows, so commands and their secrets go no further. */
function readExtras({ automationManager, agentRunLedger }: Surroundings): DashboardExtras {
  return {
    playbooks: automationManager.listPlaybooks(),
    scheduledTasks: automationManager.listScheduledTasks(),
    triggers: automationManager.listTriggers(),
    agentRuns: agentRunLedger.listRuns({ limit: RUNS_ON_DASHBOARD }),
  };
}
