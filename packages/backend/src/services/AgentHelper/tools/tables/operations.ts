import * as learning from '../operations/learningTools.ts';
import * as aids from '../operations/opsAidTools.ts';
import * as permissions from '../operations/opsPermissionTools.ts';
import * as records from '../operations/opsRecordTools.ts';
import { getRunLedger, getRunLedgerSchema } from '../operations/runLedgerTool.ts';
import * as logs from '../operations/sessionLogTools.ts';
import { implement, type ToolTable } from './ToolTable.ts';

/** The tools for session logs, the record of runs, lessons, incidents and approvals. */
export const operationsTools: ToolTable = {
  list_session_logs: implement(logs.listSessionLogsSchema, logs.listSessionLogs),
  read_session_log: implement(logs.readSessionLogSchema, logs.readSessionLog),
  search_session_logs: implement(logs.searchSessionLogsSchema, logs.searchSessionLogs),
  get_run_ledger: implement(getRunLedgerSchema, getRunLedger),
  ops_experiment: implement(learning.opsExperimentSchema, learning.opsExperiment),
  manage_goal: implement(learning.manageGoalSchema, learning.manageGoal),
  estate_facts: implement(learning.estateFactsSchema, learning.estateFacts),
  manage_incident: implement(records.manageIncidentSchema, records.manageIncident),
  manage_collab: implement(records.manageCollabSchema, records.manageCollab),
  manage_jump_path: implement(permissions.manageJumpPathSchema, permissions.manageJumpPath),
  manage_approval: implement(permissions.manageApprovalSchema, permissions.manageApproval),
  snapshot_output: implement(records.snapshotOutputSchema, records.snapshotOutput),
  replay_agent_run: implement(aids.replayAgentRunSchema, aids.replayAgentRun),
  plan_offline_join: implement(aids.planOfflineJoinSchema, aids.planOfflineJoin),
  net_device: implement(aids.netDeviceSchema, aids.netDevice),
};
