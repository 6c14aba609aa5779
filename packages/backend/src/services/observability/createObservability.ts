/*
 * Assembles the services of a host into one handle and then sets them going. `buildHandle` makes
 * the response part first, because the telemetry takes its alert channels and the estate takes its
 * vault. After that the settings are applied, the monitor's snapshots are connected and the timers
 * start, in that order. Feeds and timers work on the instances inside the handle, so what they
 * record is what the handle's users read.
 */
import { CostBudgetService } from '../cost/CostBudgetService.ts';
import { COST_FEED_INTERVAL_MS, CostFeed } from '../cost/CostFeed.ts';
import { createCostRefresher } from '../cost/createCostRefresher.ts';
import { buildAids } from './composition/buildAids.ts';
import { buildEstate } from './composition/buildEstate.ts';
import { buildMetricsExport } from './composition/buildMetricsExport.ts';
import { buildPluginRegistry } from './composition/buildPluginRegistry.ts';
import { buildResponse } from './composition/buildResponse.ts';
import { buildTelemetry } from './composition/buildTelemetry.ts';
import { feedFromMonitor } from './composition/feedFromMonitor.ts';
import { type Surroundings, surroundingsOf } from './composition/Surroundings.ts';
import { buildHostMetricsRegistry } from './hostMetrics.ts';
import type { ObservabilityInputs } from './ObservabilityInputs.ts';
import { type OtlpSettings, readOtlpSettings } from './otlpSettings.ts';
import { postTraces } from './postTraces.ts';

const METRICS_SWEEP_MS = 5000;
const ONCALL_TICK_MS = 30_000;

/** Every observability service of a host. All of them keep their state in memory. */
export type ObservabilityHandle = ReturnType<typeof buildHandle>;

/** Builds the services, gives them the settings and starts their feeds. No setting, secret or policy makes it fail. */
export function createObservability(inputs: ObservabilityInputs): ObservabilityHandle {
  const host = surroundingsOf(inputs);
  // Read once and shared by the exporter and the push timer, so a later change of the environment
  // does not reach this handle.
  const otlp = readOtlpSettings();
  const handle = buildHandle(host, otlp);
  refreshObservabilityFromSettings(handle);
  feedFromMonitor(host, handle);
  startDrivers(host, handle, otlp);
  return handle;
}

/** Applies saved prices, budgets, channels and cloud accounts. Each step keeps its failure to itself. */
export function refreshObservabilityFromSettings(handle: ObservabilityHandle): void {
  handle.refreshCost();
  handle.refreshAlertChannels();
  handle.refreshOncallChannels();
  handle.refreshCloudAccounts();
}

function buildHandle(host: Surroundings, otlp: OtlpSettings | undefined) {
  // The live array is kept out of the handle: it goes to the alert service, and otherwise only the
  // refresher made in `buildResponse` holds it.
  const { liveAlertChannels, ...response } = buildResponse(host);
  const telemetry = buildTelemetry(host, liveAlertChannels);
  const cost = new CostBudgetService();
  const readCostSettings = () => host.readSettings().cost ?? { modelPrices: {}, budgets: [] };
  return {
    ...telemetry,
    ...response,
    ...buildAids(host),
    ...buildEstate(host, response.secrets),
    pluginRegistry: buildPluginRegistry(host, telemetry),
    metricsExport: buildMetricsExport(telemetry.metricsLedger, otlp),
    cost,
    refreshCost: host.guarded('cost refresh', createCostRefresher(cost, readCostSettings, host)),
  };
}

function startDrivers(host: Surroundings, handle: ObservabilityHandle, otlp: OtlpSettings | undefined): void {
  const { cost, liveDashboard, metricsExport, metricsLedger, llmTrace, oncall } = handle;
  // Unreferenced, so no timer keeps the process alive by itself, and given to the host's
  // resources, where there are any, to end with them.
  const every = (intervalMs: number, work: () => void) => {
    const timer = setInterval(work, intervalMs).unref();
    host.resources?.use(timer);
    return timer;
  };

  const costFeed = new CostFeed(cost, host.agentRunLedger);
  const feedCost = host.guarded('cost feed', () => costFeed.pass());
  // An interval waits its full length before the first run, so the first pass is made by hand.
  feedCost();
  every(COST_FEED_INTERVAL_MS, feedCost);

  const sweepMetrics = host.guarded('metrics sweep', () => {
    // Only displayed terminals get an entry, so a closed tab is absent from the map, while one
    // that is open but not `ready` is present as not connected.
    const openTabs = host.terminalService
      .getDisplayTerminals()
      .map(({ id, runtimeState }) => [id, { isConnected: runtimeState === 'ready' }] as const);
    if (metricsLedger.sweep(new Map(openTabs), Date.now())) return liveDashboard.publish();
  });
  every(METRICS_SWEEP_MS, sweepMetrics);
  // Until then its host would go on without the name that the tab gave it.
  const stopListening = host.terminalService.onTerminalClosed(sweepMetrics);
  host.resources?.defer(stopListening);

  let otelPushTimer: NodeJS.Timeout | undefined;
  if (otlp) {
    // The registry is built inside the callback so that each push carries the latest points and
    // not those of the start.
    const push = host.guarded('metrics push', () =>
      metricsExport.otel?.push(buildHostMetricsRegistry(metricsLedger)),
    );
    push();
    otelPushTimer = every(otlp.intervalMs, push);
    llmTrace.setOtlpTraceExporter((spans) => host.guarded('trace export', () => postTraces(otlp, spans))());
  }

  const oncallTickTimer = every(
    ONCALL_TICK_MS,
    host.guarded('on-call tick', () => oncall.tick()),
  );
  // Without OTLP settings `otelPushTimer` is undefined here, while the on-call timer is there in
  // either case.
  host.onBackgroundDrivers?.({ otelPushTimer, oncallTickTimer });
}
