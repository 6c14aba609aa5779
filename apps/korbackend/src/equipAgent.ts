import { AgentRunLedger } from '@tovrel/backend/services/agentRunLedger.ts';
import { ConnectionManager } from '@tovrel/backend/services/ConnectionManager.ts';
import { CompoundingStore } from '@tovrel/backend/services/learning/CompoundingStore.ts';
import { seedEstateFacts } from '@tovrel/backend/services/learning/seedEstateFacts.ts';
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
