import {
  IMPORT_PUTTY_DESCRIPTION,
  MANAGE_CHANGE_DESCRIPTION,
  MANAGE_DEVICE_MEMORY_DESCRIPTION,
  MANAGE_GROUP_DESCRIPTION,
  MANAGE_PLAYBOOK_DESCRIPTION,
  MANAGE_SCHEDULED_TASK_DESCRIPTION,
  MANAGE_SCRIPT_DESCRIPTION,
  MANAGE_TEMPLATE_DESCRIPTION,
  MANAGE_TRIGGER_DESCRIPTION,
  RUN_PLAYBOOK_DESCRIPTION,
} from './automationTools.ts';
import {
  MANAGE_SERIAL_CONNECTION_DESCRIPTION,
  MANAGE_SSH_CONNECTION_DESCRIPTION,
  MANAGE_WINRM_CONNECTION_DESCRIPTION,
} from './connectionTools.ts';
import {
  CREATE_OR_EDIT_DESCRIPTION,
  EDIT_FILE_TOOL_DESCRIPTION,
  READ_FILE_DESCRIPTION,
  WRITE_FILE_TOOL_DESCRIPTION,
} from './fileTools.ts';
import {
  COLLECT_FACTS_DESCRIPTION,
  PLAN_GRAPH_DESCRIPTION,
  PROBE_CONNECTIVITY_DESCRIPTION,
  RUN_FLEET_COMMAND_DESCRIPTION,
  RUN_GRAPH_DESCRIPTION,
} from './fleetTools.ts';
import {
  COLLECT_INFRA_DESCRIPTION,
  GET_APM_SUMMARY_DESCRIPTION,
  GET_CLOUD_INVENTORY_DESCRIPTION,
  GET_COST_DESCRIPTION,
  GET_DEM_SUMMARY_DESCRIPTION,
  GET_LIVE_DASHBOARD_DESCRIPTION,
  GET_METRICS_DESCRIPTION,
  GET_MONITOR_STATUS_DESCRIPTION,
  INGEST_APM_SPANS_DESCRIPTION,
  INGEST_DEM_BEACON_DESCRIPTION,
  LIST_GATEWAY_METHODS_DESCRIPTION,
  MANAGE_ETW_DESCRIPTION,
  MANAGE_GITOPS_DESCRIPTION,
  MANAGE_ONCALL_DESCRIPTION,
  MANAGE_PLAYBOOK_VERSION_DESCRIPTION,
  MANAGE_RECORDING_DESCRIPTION,
  MANAGE_SECRET_DESCRIPTION,
} from './observabilityTools.ts';
import {
  ESTATE_FACTS_DESCRIPTION,
  GET_RUN_LEDGER_DESCRIPTION,
  LIST_SESSION_LOGS_DESCRIPTION,
  MANAGE_APPROVAL_DESCRIPTION,
  MANAGE_COLLAB_DESCRIPTION,
  MANAGE_GOAL_DESCRIPTION,
  MANAGE_INCIDENT_DESCRIPTION,
  MANAGE_JUMP_PATH_DESCRIPTION,
  NET_DEVICE_DESCRIPTION,
  OPS_EXPERIMENT_DESCRIPTION,
  PLAN_OFFLINE_JOIN_DESCRIPTION,
  READ_SESSION_LOG_DESCRIPTION,
  REPLAY_AGENT_RUN_DESCRIPTION,
  SEARCH_SESSION_LOGS_DESCRIPTION,
  SNAPSHOT_OUTPUT_DESCRIPTION,
} from './operationsTools.ts';
import { CREATE_SKILL_DESCRIPTION, SKILL_DESCRIPTION } from './skillTools.ts';
import {
  CLOSE_TERMINAL_TAB_DESCRIPTION,
  COPY_BETWEEN_TABS_DESCRIPTION,
  EXEC_COMMAND_DESCRIPTION,
  OPEN_TERMINAL_TAB_DESCRIPTION,
  READ_COMMAND_OUTPUT_DESCRIPTION,
  READ_FILE_TRANSFER_STATUS_DESCRIPTION,
  READ_TERMINAL_TAB_DESCRIPTION,
  RECONNECT_TERMINAL_TAB_DESCRIPTION,
  SPAWN_SUBAGENTS_DESCRIPTION,
  WAIT_TERMINAL_IDLE_DESCRIPTION,
  WAIT_TOOL_DESCRIPTION,
  WRITE_STDIN_TOOL_DESCRIPTION,
} from './terminalTools.ts';

export interface BuiltInToolInfo {
  name: string;
  /**
   * What becomes of the other calls of the same answer: none of them runs, since the model must see this result first,
   * they take their turn, or they run at the same time where they may too, since nothing is changed.
   */
  runs: 'alone' | 'in turn' | 'side by side';
  /** Of these only one runs side by side with others, since it has many tabs at work itself. */
  worksOnManyTabs?: true;
  /** False for a tool that needs the conversation around its call. */
  inGraphs?: false;
  /** The tool behind which the model reads of this one, where that is not the one above it. */
  readAfter?: string;
  /** What the settings show; for most tools also what the model reads. */
  description: string;
  /** A one-line label. */
  shortDescription?: string;
  /** The switch of a tool that the settings do not name; absent means on. */
  defaultEnabled?: boolean;
  experimental?: boolean;
}

const CATALOGUE = [
  {
    name: 'exec_command',
    runs: 'alone',
    description: EXEC_COMMAND_DESCRIPTION,
    shortDescription: 'Run a command on a terminal (SSH/WinRM/local)',
  },
  {
    name: 'read_terminal_tab',
    runs: 'side by side',
    description: READ_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Read terminal output',
  },
  {
    name: 'read_command_output',
    runs: 'side by side',
    description: READ_COMMAND_OUTPUT_DESCRIPTION,
    shortDescription: 'Read background command output',
  },
  {
    name: 'read_file',
    runs: 'in turn',
    description: READ_FILE_DESCRIPTION,
    shortDescription: 'Read a file from a host',
  },
  {
    name: 'write_stdin',
    runs: 'in turn',
    inGraphs: false,
    description: WRITE_STDIN_TOOL_DESCRIPTION,
    shortDescription: 'Send keystrokes to a terminal',
  },
  {
    name: 'reconnect_terminal_tab',
    runs: 'alone',
    description: RECONNECT_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Reconnect a disconnected terminal',
  },
  {
    name: 'open_terminal_tab',
    runs: 'alone',
    description: OPEN_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Open a new terminal tab',
  },
  {
    name: 'close_terminal_tab',
    runs: 'alone',
    description: CLOSE_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Close a terminal tab',
  },
  {
    name: 'spawn_subagents',
    runs: 'in turn',
    description: SPAWN_SUBAGENTS_DESCRIPTION,
    shortDescription: 'Fan out to concurrent child agents',
  },
  {
    name: 'create_or_edit',
    runs: 'in turn',
    inGraphs: false,
    description: CREATE_OR_EDIT_DESCRIPTION,
    shortDescription: 'Create or edit a file',
  },
  {
    name: 'write_file',
    runs: 'in turn',
    inGraphs: false,
    description: WRITE_FILE_TOOL_DESCRIPTION,
    shortDescription: 'Write a full file (replace contents)',
  },
  {
    name: 'edit_file',
    runs: 'in turn',
    inGraphs: false,
    description: EDIT_FILE_TOOL_DESCRIPTION,
    shortDescription: 'Edit a file by replacing an exact string',
  },
  {
    name: 'skill',
    runs: 'in turn',
    inGraphs: false,
    description: SKILL_DESCRIPTION,
    shortDescription: 'Load a skill for task guidance',
  },
  {
    name: 'create_skill',
    runs: 'in turn',
    inGraphs: false,
    description: CREATE_SKILL_DESCRIPTION,
    shortDescription: 'Create a new skill',
  },
  {
    name: 'wait',
    runs: 'in turn',
    description: WAIT_TOOL_DESCRIPTION,
    shortDescription: 'Pause for a fixed duration',
  },
  {
    name: 'wait_terminal_idle',
    runs: 'in turn',
    description: WAIT_TERMINAL_IDLE_DESCRIPTION,
    shortDescription: 'Wait for terminal output to stabilize',
  },
  {
    name: 'copy_between_tabs',
    runs: 'in turn',
    description: COPY_BETWEEN_TABS_DESCRIPTION,
    defaultEnabled: false,
    experimental: true,
  },
  {
    name: 'read_file_transfer_status',
    runs: 'in turn',
    description: READ_FILE_TRANSFER_STATUS_DESCRIPTION,
    defaultEnabled: false,
    experimental: true,
  },
  {
    name: 'manage_ssh_connection',
    runs: 'alone',
    description: MANAGE_SSH_CONNECTION_DESCRIPTION,
    shortDescription: 'Manage SSH connections',
  },
  {
    name: 'manage_winrm_connection',
    runs: 'alone',
    description: MANAGE_WINRM_CONNECTION_DESCRIPTION,
    shortDescription: 'Manage WinRM connections',
  },
  {
    name: 'manage_serial_connection',
    runs: 'alone',
    description: MANAGE_SERIAL_CONNECTION_DESCRIPTION,
    shortDescription: 'Manage serial connections',
  },
  {
    name: 'list_session_logs',
    runs: 'side by side',
    description: LIST_SESSION_LOGS_DESCRIPTION,
    shortDescription: 'List recorded sessions',
  },
  {
    name: 'read_session_log',
    runs: 'side by side',
    description: READ_SESSION_LOG_DESCRIPTION,
    shortDescription: 'Read a session log',
  },
  {
    name: 'search_session_logs',
    runs: 'side by side',
    description: SEARCH_SESSION_LOGS_DESCRIPTION,
    shortDescription: 'Search session logs',
  },
  {
    name: 'get_run_ledger',
    runs: 'side by side',
    description: GET_RUN_LEDGER_DESCRIPTION,
    shortDescription: 'Query agent run audit ledger',
  },
  {
    name: 'ops_experiment',
    runs: 'in turn',
    description: OPS_EXPERIMENT_DESCRIPTION,
    shortDescription: 'Hypothesis + probe before mutations',
  },
  {
    name: 'manage_goal',
    runs: 'in turn',
    description: MANAGE_GOAL_DESCRIPTION,
    shortDescription: 'Persistent session goals',
  },
  {
    name: 'estate_facts',
    runs: 'in turn',
    description: ESTATE_FACTS_DESCRIPTION,
    shortDescription: 'Estate snapshot by connection name',
  },
  {
    name: 'run_fleet_command',
    runs: 'side by side',
    worksOnManyTabs: true,
    description: RUN_FLEET_COMMAND_DESCRIPTION,
    shortDescription: 'Run a command on multiple terminals',
  },
  {
    name: 'plan_graph',
    runs: 'in turn',
    description: PLAN_GRAPH_DESCRIPTION,
    shortDescription: 'Plan + validate a tool-call graph',
  },
  {
    name: 'run_graph',
    runs: 'in turn',
    description: RUN_GRAPH_DESCRIPTION,
    shortDescription: 'Execute a tool-call graph (parallel + joins)',
  },
  {
    name: 'collect_facts',
    runs: 'side by side',
    worksOnManyTabs: true,
    description: COLLECT_FACTS_DESCRIPTION,
    shortDescription: 'Inventory terminal tabs',
  },
  {
    name: 'probe_connectivity',
    runs: 'alone',
    description: PROBE_CONNECTIVITY_DESCRIPTION,
    shortDescription: 'Probe SSH reachability',
  },
  {
    name: 'manage_device_memory',
    runs: 'alone',
    description: MANAGE_DEVICE_MEMORY_DESCRIPTION,
    shortDescription: 'Per-host memory and incidents',
  },
  {
    name: 'manage_script',
    runs: 'alone',
    description: MANAGE_SCRIPT_DESCRIPTION,
    shortDescription: 'Manage reusable scripts',
  },
  {
    name: 'manage_group',
    runs: 'alone',
    description: MANAGE_GROUP_DESCRIPTION,
    shortDescription: 'Manage connection groups',
  },
  {
    name: 'manage_scheduled_task',
    runs: 'alone',
    description: MANAGE_SCHEDULED_TASK_DESCRIPTION,
    shortDescription: 'Manage cron tasks',
  },
  {
    name: 'manage_template',
    runs: 'alone',
    description: MANAGE_TEMPLATE_DESCRIPTION,
    shortDescription: 'Manage Jinja templates',
  },
  {
    name: 'import_putty',
    readAfter: 'manage_trigger',
    runs: 'alone',
    description: IMPORT_PUTTY_DESCRIPTION,
    shortDescription: 'Import PuTTY sessions',
  },
  {
    name: 'manage_playbook',
    runs: 'in turn',
    description: MANAGE_PLAYBOOK_DESCRIPTION,
    shortDescription: 'Manage playbooks',
  },
  {
    name: 'run_playbook',
    runs: 'in turn',
    description: RUN_PLAYBOOK_DESCRIPTION,
    shortDescription: 'Execute a playbook',
  },
  {
    name: 'manage_change',
    runs: 'in turn',
    description: MANAGE_CHANGE_DESCRIPTION,
    shortDescription: 'Drive MOP changes (plan/approve/run)',
  },
  {
    name: 'manage_trigger',
    runs: 'in turn',
    description: MANAGE_TRIGGER_DESCRIPTION,
    shortDescription: 'Manage event triggers',
  },
  {
    name: 'get_metrics',
    runs: 'side by side',
    description: GET_METRICS_DESCRIPTION,
    shortDescription: 'Read host metrics',
  },
  { name: 'manage_secret', runs: 'side by side', description: MANAGE_SECRET_DESCRIPTION },
  { name: 'manage_oncall', runs: 'side by side', description: MANAGE_ONCALL_DESCRIPTION },
  { name: 'get_cost', runs: 'side by side', description: GET_COST_DESCRIPTION },
  { name: 'manage_recording', runs: 'in turn', description: MANAGE_RECORDING_DESCRIPTION },
  { name: 'manage_gitops', runs: 'side by side', description: MANAGE_GITOPS_DESCRIPTION },
  { name: 'manage_playbook_version', runs: 'side by side', description: MANAGE_PLAYBOOK_VERSION_DESCRIPTION },
  { name: 'get_cloud_inventory', runs: 'side by side', description: GET_CLOUD_INVENTORY_DESCRIPTION },
  {
    name: 'get_live_dashboard',
    readAfter: 'get_monitor_status',
    runs: 'side by side',
    description: GET_LIVE_DASHBOARD_DESCRIPTION,
  },
  { name: 'get_monitor_status', runs: 'side by side', description: GET_MONITOR_STATUS_DESCRIPTION },
  { name: 'list_gateway_methods', runs: 'side by side', description: LIST_GATEWAY_METHODS_DESCRIPTION },
  {
    name: 'ingest_apm_spans',
    runs: 'in turn',
    description: INGEST_APM_SPANS_DESCRIPTION,
    shortDescription: 'Ingest APM trace spans',
  },
  { name: 'get_apm_summary', runs: 'side by side', description: GET_APM_SUMMARY_DESCRIPTION },
  { name: 'ingest_dem_beacon', runs: 'in turn', description: INGEST_DEM_BEACON_DESCRIPTION },
  { name: 'get_dem_summary', runs: 'side by side', description: GET_DEM_SUMMARY_DESCRIPTION },
  { name: 'collect_infra', runs: 'in turn', description: COLLECT_INFRA_DESCRIPTION },
  { name: 'manage_etw', runs: 'in turn', description: MANAGE_ETW_DESCRIPTION },
  {
    name: 'manage_incident',
    runs: 'in turn',
    description: MANAGE_INCIDENT_DESCRIPTION,
    shortDescription: 'Incident bundles (INC-*)',
  },
  {
    name: 'manage_collab',
    runs: 'in turn',
    description: MANAGE_COLLAB_DESCRIPTION,
    shortDescription: 'Two-operator presence',
  },
  {
    name: 'manage_jump_path',
    runs: 'in turn',
    description: MANAGE_JUMP_PATH_DESCRIPTION,
    shortDescription: 'Jump paths + break-glass',
  },
  {
    name: 'manage_approval',
    runs: 'in turn',
    description: MANAGE_APPROVAL_DESCRIPTION,
    shortDescription: 'HITL approval queue',
  },
  {
    name: 'snapshot_output',
    runs: 'in turn',
    description: SNAPSHOT_OUTPUT_DESCRIPTION,
    shortDescription: 'Output snapshots + diff',
  },
  {
    name: 'replay_agent_run',
    runs: 'in turn',
    description: REPLAY_AGENT_RUN_DESCRIPTION,
    shortDescription: 'Replay agent runs',
  },
  {
    name: 'plan_offline_join',
    runs: 'in turn',
    description: PLAN_OFFLINE_JOIN_DESCRIPTION,
    shortDescription: 'Offline domain join',
  },
  {
    name: 'net_device',
    runs: 'in turn',
    description: NET_DEVICE_DESCRIPTION,
    shortDescription: 'Network device helpers',
  },
] as const satisfies readonly BuiltInToolInfo[];

export type BuiltInToolName = (typeof CATALOGUE)[number]['name'];

/** Every built-in tool that the user can switch, in the order in which the settings list them. */
export const BUILTIN_TOOL_INFO: readonly BuiltInToolInfo[] = CATALOGUE;

const BY_NAME: ReadonlyMap<string, BuiltInToolInfo> = new Map(
  BUILTIN_TOOL_INFO.map((tool) => [tool.name, tool]),
);

/** The entry of whatever name a model calls; nothing when it is none of a built-in tool. */
export function findBuiltInTool(toolName: string): BuiltInToolInfo | undefined {
  return BY_NAME.get(toolName);
}
