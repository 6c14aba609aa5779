/*
 * Turns ingested telemetry and pod listings into short text answers for the model. Spans go to the
 * span ledger, beacons to the RUM ledger and pods to the infra monitor. Each summary tool reads
 * the ledger that its ingest tool writes to, so it has nothing to tell while that ledger is empty.
 * The tools hold no state themselves; the services arrive as the second argument of answer.
 * Collecting pods is the one path that may start a program, and it asks for a refusal first.
 */
import { z } from 'zod';
import { ingestOtlp } from '../../../apm/parseOtlpJson.ts';
import { podListingCommand, readPodPayload, runPodListing } from '../../../infra/podListing.ts';
import { observabilityTool, refusalOfPrograms } from './observabilityTool.ts';

/** The model is told that it is required; whoever takes it says better than a validator what is missing. */
const anyPayload = (description: string) =>
  z
    .preprocess((value) => value, z.unknown())
    .meta({ type: 'object' })
    .describe(description);

/**
 * The field names stand in the description alone, so this schema lets a payload of another shape
 * through and ingestOtlp is the first to look inside it.
 */
export const ingestApmSpansSchema = z.object({
  payload: anyPayload(
    'An OTLP/HTTP JSON payload: resourceSpans, with spans that carry traceId, spanId, name, startTimeUnixNano, endTimeUnixNano and status',
  ),
  defaultService: z.string().optional().describe('The service name for spans that carry none'),
});

export const ingestApmSpans = observabilityTool({
  name: 'ingest_apm_spans',
  schema: ingestApmSpansSchema,
  answer: ({ payload, defaultService }, { spanLedger }) =>
    `Ingested ${ingestOtlp(spanLedger, payload, defaultService)} APM span(s) into the trace store.`,
});

export const getApmSummarySchema = z.object({});

export const getApmSummary = observabilityTool({
  name: 'get_apm_summary',
  schema: getApmSummarySchema,
  // The error part is left out at zero: 12 spans with 2 errors give "api(12, 2 err)", while 12
  // without errors give "api(12)".
  answer(_args, { spanLedger }) {
    const services = spanLedger
      .serviceStats()
      .map(
        ({ service, spanCount, errorCount }) =>
          `${service}(${spanCount}${errorCount > 0 ? `, ${errorCount} err` : ''})`,
      );
    if (services.length === 0) return 'APM: no spans ingested yet.';
    return `APM: ${spanLedger.size()} spans across ${services.length} service(s). ${services.join(', ')}`;
  },
});

export const ingestDemBeaconSchema = z.object({
  payload: anyPayload(
    'A beacon: page, and optionally route, region, userAgent, lcpMs, inpMs, cls, ttfbMs, jsErrors, at',
  ),
});

export const ingestDemBeacon = observabilityTool({
  name: 'ingest_dem_beacon',
  schema: ingestDemBeaconSchema,
  answer({ payload }, { rumLedger }) {
    const view = rumLedger.ingestBeacon(payload);
    // A beacon that the ledger turns down comes back as a normal answer, not as a thrown error.
    if (!view) return 'Beacon ignored — needs a `page` field.';
    // An LCP that is missing or 0 drops the whole bracket.
    return `Ingested RUM beacon for ${view.page}${view.lcpMs ? ` (LCP ${view.lcpMs}ms)` : ''}.`;
  },
});

export const getDemSummarySchema = z.object({});

export const getDemSummary = observabilityTool({
  name: 'get_dem_summary',
  schema: getDemSummarySchema,
  // errorRate is a fraction, so it is scaled before printing: 8 sessions at 0.25 become "/home(8,
  // 25% err)".
  answer(_args, { rumLedger }) {
    const pages = rumLedger
      .pageStats()
      .map(
        ({ page, sessions, errorRate }) =>
          `${page}(${sessions}${errorRate > 0 ? `, ${Math.round(errorRate * 100)}% err` : ''})`,
      );
    if (pages.length === 0) return 'DEM: no RUM sessions ingested yet.';
    return `DEM: ${rumLedger.size()} sessions across ${pages.length} page(s). ${pages.join(', ')}`;
  },
});

export const collectInfraSchema = z.object({
  context: z.string().optional().describe('The name of the cluster context; the current one when omitted'),
  kubectlJson: z
    .unknown()
    .meta({ type: 'object' })
    .optional()
    .describe(
      'The parsed JSON of the all-namespace pod listing, or its text; when omitted, kubectl runs on the local machine',
    ),
});

export const collectInfra = observabilityTool({
  name: 'collect_infra',
  schema: collectInfraSchema,
  failurePrefix: 'infra collect failed (kubectl or cluster unavailable)',
  async answer({ context, kubectlJson }, { infraMonitor }, call) {
    let payload = kubectlJson;
    // An explicit null counts as omitted, because the schema's unknown type lets null through to
    // here.
    if (payload === undefined || payload === null) {
      // The refusal must come before runPodListing; a non-empty one ends the call, and no command
      // is run.
      const refusal = await refusalOfPrograms([podListingCommand(context)], 'collect_infra', call);
      if (refusal) return refusal;
      payload = await runPodListing(context, call.signal);
    }
    const pods = readPodPayload(payload);
    // This label is also the key handed to the monitor, so a supplied listing without a context is
    // recorded under "default" too.
    const name = context ?? 'default';
    const { totalPods, notReadyPods, crashLoopPods } = infraMonitor.recordCluster(name, pods, []);
    return `k8s ${name}: ${totalPods} pods, ${notReadyPods} not-ready, ${crashLoopPods} CrashLoopBackOff.`;
  },
});
