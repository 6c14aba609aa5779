/*
 * Builds the table of observability methods that clients call by name. Each group of methods takes
 * a function that fetches the handle, and the groups are spread into one object, so a name used
 * twice would silently replace the earlier method. Parameters arrive as loose JSON and are brought
 * to the types that the services take by small converters. Results go back as the service gives
 * them or wrapped in a small object.
 */
import { asFiniteNumber, asList, asString } from '@tovrel/shared/util/looseJson.ts';
import { ingestOtlp } from '../../apm/parseOtlpJson.ts';
import { buildStopCommands } from '../../etw/etwCommands.ts';
import { parseCounterJson, parseWinEventJson } from '../../etw/etwOutput.ts';
import { readPodPayload } from '../../infra/podListing.ts';
import type { ObservabilityHandle } from '../../observability/createObservability.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import type { RequestParameters } from '../methods/requestParameters.ts';
import { maskPlaybookSecrets } from '../methods/secretMask.ts';
import type { NamedOperations } from './serviceBridges.ts';

/**
 * A getter and not the handle itself, because the groups are built once, perhaps before the handle
 * exists.
 */
type Observability = () => ObservabilityHandle;

export interface ObservabilitySources {
  /** Nothing until the host has built its services. */
  observability(): ObservabilityHandle | undefined;
  /**
   * When this gives undefined, a recording is started on the observability handle's own recorder
   * instead.
   */
  terminalService(): Pick<TerminalService, 'startRecording' | 'stopRecording'> | undefined;
}

/**
 * Turns an absent handle into an error at the call, so the operations need no check of their own.
 */
export function requireObs(observability: ObservabilitySources['observability']): ObservabilityHandle {
  const handle = observability();
  if (!handle) throw new Error('observability is not available on this runtime');
  return handle;
}

/** The methods of the observability area. Each looks its service up when it is called. */
export function createObservabilityBridge({
  observability,
  terminalService,
}: ObservabilitySources): NamedOperations {
  const obs = () => requireObs(observability);
  return {
    ...dashboardOperations(obs),
    ...secretOperations(obs),
    ...oncallOperations(obs),
    ...costOperations(obs),
    ...recordingOperations(obs, terminalService),
    ...estateOperations(obs),
    ...telemetryOperations(obs),
  };
}

/** A missing text is the empty one, which each service refuses in its own words. */
const text = (value: unknown) => asString(value) ?? '';
/**
 * NaN equals no number, not even itself, so a missing version cannot be mistaken for a real one as
 * 0 could.
 */
const version = (value: unknown) => asFiniteNumber(value) ?? Number.NaN;
/** For a record that the service checks itself. */
const unchecked = <Shape>(params: unknown) => params as Shape;

function dashboardOperations(obs: Observability): NamedOperations {
  return {
    metricsPrometheus: () => obs().metricsExport.renderPrometheus(),
    dashboardState: () => obs().dashboard.state(),
    dashboardSummary: () => obs().dashboard.summary(),
    monitorStatus: () => obs().monitorStatus.report(),
    monitorStatusSummary: () => ({ summary: obs().monitorStatus.summary() }),
    // Until the live dashboard has a last state, the answer comes from the dashboard itself, so
    // clients need not handle a missing state.
    liveDashboardState: () => obs().liveDashboard.lastState() ?? obs().dashboard.state(),
    liveDashboardSubscriberCount: () => ({ count: obs().liveDashboard.subscriberCount() }),
  };
}

function secretOperations(obs: Observability): NamedOperations {
  return {
    // Labels go without the text helper, so one that is absent or no string stays undefined.
    secretsList: ({ labelKey, labelValue }) =>
      obs().secrets.list({ labelKey: asString(labelKey), labelValue: asString(labelValue) }),
    // The answer repeats the key but not the value, which keeps the secret out of the response.
    secretsSet({ key, value, labels }) {
      obs().secrets.set(text(key), text(value), unchecked(labels));
      return { ok: true, key };
    },
    secretsDelete: ({ key }) => ({ deleted: obs().secrets.delete(text(key)) }),
    secretsHas: ({ key }) => ({ exists: obs().secrets.has(text(key)) }),
  };
}

function oncallOperations(obs: Observability): NamedOperations {
  return {
    oncallListPolicies: () => obs().oncall.listPolicies(),
    // The service takes the policy first. If it throws, the caller gets that error and no ok.
    oncallRegisterPolicy(policy) {
      obs().oncall.registerPolicy(unchecked(policy));
      return { ok: true, id: policy.id };
    },
    oncallOpenPages: () => obs().oncall.openPages(),
    oncallPage: ({ incidentId, policyId, title, severity }) =>
      obs().oncall.page({
        incidentId: text(incidentId),
        policyId: text(policyId),
        title: text(title),
        severity: text(severity),
      }),
    oncallAck: ({ pageId, by }) => obs().oncall.acknowledge(text(pageId), text(by)),
    oncallResolve: ({ pageId }) => obs().oncall.resolve(text(pageId)),
    oncallTick: () => obs().oncall.tick(),
  };
}

function costOperations(obs: Observability): NamedOperations {
  return {
    // The whole parameter record is the window here, just as it is the event, the run or the
    // budget in the methods that follow.
    costSummary: (window) => obs().cost.summarize(window),
    costRecord: (event) => ({ usd: obs().cost.record(unchecked(event)) }),
    costCheck: (run) => obs().cost.check(run),
    costListBudgets: () => obs().cost.listBudgets(),
    costSetBudget(budget) {
      obs().cost.setBudget(unchecked(budget));
      return { ok: true, id: budget.id };
    },
    costRemoveBudget: ({ id }) => ({ removed: obs().cost.removeBudget(text(id)) }),
  };
}

function recordingOperations(
  obs: Observability,
  terminals: ObservabilitySources['terminalService'],
): NamedOperations {
  return {
    recordingList: () => obs().recording.list(),
    recordingStart({ terminalId, title, width, height }) {
      const id = text(terminalId);
      const options = {
        title: asString(title),
        width: asFiniteNumber(width),
        height: asFiniteNumber(height),
      };
      // The terminal service is asked first. The recorder starts the recording itself only when
      // that service is absent or answers null or undefined, and it gets the same id and options.
      return { recordingId: terminals()?.startRecording(id, options) ?? obs().recording.start(id, options) };
    },
    recordingStop: ({ recordingId }) => obs().recording.stop(text(recordingId)),
    recordingStopTerminal({ terminalId }) {
      // With no terminal service, or none of its recordings to stop, recordingId is undefined and
      // stopped is false. The caller gets no error for it.
      const recordingId = terminals()?.stopRecording(text(terminalId));
      return { recordingId, stopped: Boolean(recordingId) };
    },
    recordingReplay: ({ recordingId, fromSec, durationSec }) =>
      obs().recording.replay(text(recordingId), {
        fromSec: asFiniteNumber(fromSec),
        durationSec: asFiniteNumber(durationSec),
      }),
    recordingExportCast: ({ recordingId }) => obs().recording.exportCast(text(recordingId)),
    recordingDelete: ({ recordingId }) => ({ deleted: obs().recording.delete(text(recordingId)) }),
  };
}

function estateOperations(obs: Observability): NamedOperations {
  // Also a getter: reading versioning while the table is built would call obs() too early and
  // throw on a host that is still starting.
  const versions = () => obs().playbooks.versioning;
  return {
    gitopsExport: () => obs().gitops.exportLive(),
    gitopsDrift: ({ manifest }) => obs().gitops.drift(manifest),
    gitopsInSync: async ({ manifest }) => ({ inSync: await obs().gitops.inSync(manifest) }),
    // Only the boolean true switches deletion on. The string 'true' and the number 1 both give
    // false.
    gitopsReconcile: ({ manifest, deleteRemoved }) =>
      obs().gitops.reconcile(manifest, { deleteRemoved: deleteRemoved === true }),
    playbookLint: ({ def }) => obs().playbooks.lint(def),
    playbookHistory: ({ playbookId }) => versions().history(text(playbookId)),
    // Every client may read the versions. Put into the settings again, a mask means the secret that is stored there.
    playbookSave: ({ playbookId, def, comment }) =>
      versions().save(text(playbookId), maskPlaybookSecrets(def), asString(comment)),
    // The parameters stay in one object here, because a destructured version would hide the helper
    // of the same name.
    playbookRollback: (params) =>
      versions().rollback(text(params.playbookId), version(params.version), asString(params.comment)),
    playbookDiff: ({ playbookId, a, b }) => versions().diff(text(playbookId), version(a), version(b)),
    cloudSummary: () => obs().cloud.summary(),
    cloudQuery: (filter) => obs().cloud.query(filter),
    cloudSync: () => obs().cloud.sync(),
    // The text helper makes sure of a string, whereas unchecked merely satisfies the type: an
    // unknown provider name is not caught here.
    cloudAddAccount({ provider, accountId, alias }) {
      obs().cloud.addAccount({
        provider: unchecked(text(provider)),
        accountId: text(accountId),
        alias: asString(alias),
      });
      return { ok: true };
    },
  };
}

function telemetryOperations(obs: Observability): NamedOperations {
  return {
    apmIngestSpans: ({ payload, defaultService }) => ({
      ingested: ingestOtlp(obs().spanLedger, payload, asString(defaultService)),
    }),
    apmSummary() {
      // Fetched once, so that all three figures come from the same ledger.
      const { spanLedger } = obs();
      return {
        spans: spanLedger.size(),
        traces: spanLedger.traceIds().length,
        byService: spanLedger.serviceStats(),
      };
    },
    demIngestBeacon({ payload }) {
      // A payload that yields no view is answered with ingested false and an undefined id, not
      // with an error.
      const view = obs().rumLedger.ingestBeacon(payload);
      return { ingested: view !== undefined, id: view?.id };
    },
    demSummary: () => ({ sessions: obs().rumLedger.size(), byPage: obs().rumLedger.pageStats() }),
    infraCollect: (params) => collectCluster(obs(), params),
    infraClusters: () => obs().infraMonitor.clusters_(),
    infraUnhealthy: () => obs().infraMonitor.unhealthyInstances(),
    etwStartTrace: ({ name, providers, outDir }) =>
      obs().etwService.createSession(text(name), asList(providers).map(text), asString(outDir)),
    // Runs nothing: the answer holds the commands that stop the session, and an unknown session id
    // is an error.
    etwStopTrace({ sessionId }) {
      const session = obs().etwService.session(text(sessionId));
      if (!session) throw new Error(`etw session not found: ${text(sessionId)}`);
      return { commands: buildStopCommands(session) };
    },
    etwParse({ format, output }) {
      // Called for its check alone. Parsing needs no service, but the method then fails like the
      // others where observability is absent.
      obs();
      // Any format other than 'counter', a missing one included, is parsed as events.
      return format === 'counter'
        ? { counters: parseCounterJson(text(output)) }
        : { events: parseWinEventJson(text(output)) };
    },
    etwSessions: () => obs().etwService.sessions_(),
  };
}

/** `execKubectl` is for callers in this process: no function comes over the network, so no client starts a program. */
async function collectCluster({ infraMonitor }: ObservabilityHandle, params: RequestParameters) {
  const { kubectlJson, execKubectl } = params;
  // A listing sent as kubectlJson wins, and execKubectl is then not called. A null kubectlJson
  // counts as missing.
  const listing = kubectlJson ?? (typeof execKubectl === 'function' ? await execKubectl() : undefined);
  if (listing === undefined) throw new Error('infraCollect needs kubectlJson or an injected execKubectl');
  // Listings sent without a context are all recorded under the one name 'default'.
  const context = asString(params.context) ?? 'default';
  const health = infraMonitor.recordCluster(context, readPodPayload(listing), []);
  return { context, pods: health.totalPods, notReady: health.notReadyPods, crashLoop: health.crashLoopPods };
}
