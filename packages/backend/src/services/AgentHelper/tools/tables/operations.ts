import * as learning from '../operations/learningTools.ts';
import * as aids from '../operations/opsAidTools.ts';
import * as permissions from '../operations/opsPermissionTools.ts';
import * as records from '../operations/opsRecordTools.ts';
import { getRunLedger } from '../operations/runLedgerTool.ts';
import * as logs from '../operations/sessionLogTools.ts';
import type { ToolTable } from './ToolTable.ts';

/** The tools for session logs, the record of runs, lessons, incidents and approvals. */
export const operationsTools = {
  list_session_logs: logs.listSessionLogs,
  read_session_log: logs.readSessionLog,
  search_session_logs: logs.searchSessionLogs,
  get_run_ledger: getRunLedger,
  ops_experiment: learning.opsExperiment,
  manage_goal: learning.manageGoal,
  estate_facts: learning.estateFacts,
  manage_incident: records.manageIncident,
  manage_collab: records.manageCollab,
  manage_jump_path: permissions.manageJumpPath,
  manage_approval: permissions.manageApproval,
  snapshot_output: records.snapshotOutput,
  replay_agent_run: aids.replayAgentRun,
  plan_offline_join: aids.planOfflineJoin,
  net_device: aids.netDevice,
} satisfies ToolTable;
