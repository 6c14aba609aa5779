import { spawn } from 'node:child_process';
import { childEnvironment } from '../../../util/processes/childEnvironment.ts';
import { AgentTurns } from '../../plugin/AgentTurns.ts';
import { PluginRegistry } from '../../plugin/PluginRegistry.ts';
import { pluginRoots } from '../../plugin/pluginFolders.ts';
import type { PluginContext } from '../../plugin/pluginRecords.ts';
import type { Telemetry } from './buildTelemetry.ts';
import type { Surroundings } from './Surroundings.ts';

/** The registry with what its plugins may do; nothing is loaded yet. */
export function buildPluginRegistry(
  { agentService, gatewayService, resourcesDir, readSettings, log }: Surroundings,
  { metricsLedger, incidentLedger }: Telemetry,
): PluginRegistry {
  const turns = agentService && new AgentTurns(agentService, gatewayService);
  // It runs nothing: a command would have to pass the command policy, and a plugin has no chat to ask in.
  const exec: PluginContext['exec'] = async (command, options) =>
    agentService ? `exec(${command} on ${options?.host ?? 'local'})` : '';
  const readLedger: PluginContext['readLedger'] = (name) => {
    if (name === 'metrics') return metricsLedger.hosts();
    return name === 'incidents' ? incidentLedger.list() : {};
  };
  const spawnProcess: PluginContext['spawnProcess'] = (command, args = [], options = {}) => {
    const { env = childEnvironment(), detached, stdio = 'ignore' } = options;
    // A program that cannot start is an uncaught failure of the host unless somebody listens.
    return spawn(command, args, { env, detached: detached === true, stdio }).on('error', (error) =>
      log(`[plugin] ${command}: ${error.message}`),
    );
  };
  return new PluginRegistry({
    scanRoots: pluginRoots({ resourcesDir }),
    onLog: log,
    createContext: (record) =>
      PluginRegistry.defaultContext(
        record,
        exec,
        readLedger,
        log,
        spawnProcess,
        readSettings,
        turns?.run.bind(turns),
      ),
  });
}
