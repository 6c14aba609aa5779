import type { AgentRunLedger } from '../history/agentRunLedger.ts';
import type { CompoundingStore } from '../learning/CompoundingStore.ts';
import type { SessionLogService } from '../recording/SessionLogService.ts';
import type { OpsService } from './OpsService.ts';

/** What operations hands to the agent, under the names by which tools find it in their context. */
export interface OperationsCollaborators {
  agentRunLedger?: AgentRunLedger;
  compoundingStore?: CompoundingStore;
  opsService?: OpsService;
  sessionLogger?: SessionLogService;
}
