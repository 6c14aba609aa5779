import { AgentRunLedger } from '../services/history/agentRunLedger.ts';
import { CompoundingStore } from '../services/learning/CompoundingStore.ts';
import { seedEstateFacts } from '../services/learning/seedEstateFacts.ts';
import { ConnectionManager } from '../services/settings/ConnectionManager.ts';
import type { KorBackendServices } from './buildServices.ts';

/** Gives the agent what it works with beside its tabs: saved connections, the record of its runs, and what it has learned. */
export function equipAgent({ agentService, gatewayService, settingsService }: KorBackendServices): void {
  agentService.setConnectionManager(
    new ConnectionManager({
      getSettings: () => settingsService.getSettings(),
      setSettings: (patch) => settingsService.setSettings(patch),
      onSettingsChanged: (settings) => agentService.updateSettings(settings),
      broadcastSettings: (settings) => gatewayService.broadcastRaw('settings:updated', settings),
    }),
  );

  const agentRunLedger = new AgentRunLedger();
  process.once('exit', () => agentRunLedger.close());
  agentRunLedger.markStaleRunsAborted(Date.now());
  agentService.setAgentRunLedger(agentRunLedger);

  const compoundingStore = new CompoundingStore();
  process.once('exit', () => compoundingStore.close());
  agentService.setCompoundingStore(compoundingStore);
  seedEstateFacts(compoundingStore, settingsService.getSettings(), 'korbackend');
}
