import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import {
  createObservability,
  type ObservabilityHandle,
  refreshObservabilityFromSettings,
} from '../services/observability/createObservability.ts';
import type { ObservabilityInputs } from '../services/observability/ObservabilityInputs.ts';
import type { PluginRegistry } from '../services/plugin/PluginRegistry.ts';
import { withTimeLimit } from '../util/async/withTimeLimit.ts';
import type { Services } from './buildServices.ts';

const PLUGIN_RELOAD_LIMIT_MS = 10_000;

/** Builds the ledgers, the dashboard and the vault, keeps them up with the settings, and starts to load the plugins. */
export function attachObservability(
  services: Services,
  records: Pick<ObservabilityInputs, 'automationManager' | 'agentRunLedger' | 'opsService'>,
): ObservabilityHandle {
  const {
    agentService,
    terminalService,
    settingsService,
    resourceMonitorService,
    gatewayService,
    resources,
  } = services;
  const observability = createObservability({
    ...records,
    agentService,
    terminalService,
    settingsService,
    resourceMonitorService,
    gatewayService,
    resources,
    setMonitorPublisher: (publisher) => resourceMonitorService.setPublisher(publisher),
  });
  const hostCount = observability.metricsLedger.hosts().length;
  logger(services.name).info(`Observability wired: dashboard state available (hosts=${hostCount})`);
  resources.defer(settingsService.onDidChange(() => refreshObservabilityFromSettings(observability)));
  agentService.setObservability(observability);
  terminalService.setSessionRecorder(observability.recording);
  services.observabilityRef.current = observability;
  void wirePlugins(services, observability.pluginRegistry);
  return observability;
}

/** Loads the plugins and hands their tools to the agent; never fails. */
export async function wirePlugins(
  { name, agentService, gatewayService }: Services,
  registry: PluginRegistry,
): Promise<void> {
  const log = logger(name);
  try {
    const records = await withTimeLimit(
      registry.reload(),
      PLUGIN_RELOAD_LIMIT_MS,
      'plugin reload timeout (10s)',
    );
    const tools = registry.collectAgentTools();
    agentService.setPluginTools(tools);
    gatewayService.broadcastRaw('tools:pluginsUpdated', agentService.listPluginTools());
    for (const { manifest, error } of records) {
      if (error !== undefined) log.warn(`Plugin ${manifest.name} failed to load: ${error}`);
    }
    for (const [folder, error] of registry.manifestErrors) log.warn(`No plugin in ${folder}: ${error}`);
    log.info(`Wired ${tools.length} plugin tools from ${registry.active().length} plugins into the agent.`);
  } catch (error) {
    log.warn(`Plugin tool wiring skipped: ${messageOf(error)}`);
  }
}
