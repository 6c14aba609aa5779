import { join } from 'node:path';
import { createInterruptionAlert } from '../services/agent/run/interruptionNotice.ts';
import { AGENT_RUN_LEDGER_FILE_NAME, AgentRunLedger } from '../services/history/agentRunLedger.ts';
import { ConnectionManager } from '../services/settings/ConnectionManager.ts';
import type { Services } from './buildServices.ts';
import { settingsAccess } from './settingsAccess.ts';

/** Gives the agent what it works with beside its tabs: saved connections, and the record of its runs. */
export function equipAgent(services: Services) {
  const { agentService, uiHistoryService, resources, storeDir } = services;
  agentService.setConnectionManager(new ConnectionManager(settingsAccess(services)));

  const agentRunLedger = new AgentRunLedger({ filePath: join(storeDir, AGENT_RUN_LEDGER_FILE_NAME) });
  resources.defer(() => agentRunLedger.close());
  for (const { runId, sessionId } of agentRunLedger.listRuns({ status: 'running' })) {
    if (uiHistoryService.getSession(sessionId))
      uiHistoryService.recordEvent(sessionId, createInterruptionAlert(runId));
  }
  // No run of this process has begun yet. One may seem to begin later still: the clock may have been set back.
  agentRunLedger.markStaleRunsAborted(Number.POSITIVE_INFINITY);
  agentService.setAgentRunLedger(agentRunLedger);
  return { agentRunLedger };
}
