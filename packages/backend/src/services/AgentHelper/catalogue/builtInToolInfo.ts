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
    description: EXEC_COMMAND_DESCRIPTION,
    shortDescription: 'Run a command on a terminal (SSH/WinRM/local)',
  },
  {
    name: 'read_terminal_tab',
    description: READ_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Read terminal output',
  },
  {
    name: 'read_command_output',
    description: READ_COMMAND_OUTPUT_DESCRIPTION,
    shortDescription: 'Read background command output',
  },
  { name: 'read_file', description: READ_FILE_DESCRIPTION, shortDescription: 'Read a file from a host' },
  {
    name: 'write_stdin',
    description: WRITE_STDIN_TOOL_DESCRIPTION,
    shortDescription: 'Send keystrokes to a terminal',
  },
  {
    name: 'reconnect_terminal_tab',
    description: RECONNECT_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Reconnect a disconnected terminal',
  },
  {
    name: 'open_terminal_tab',
    description: OPEN_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Open a new terminal tab',
  },
  {
    name: 'close_terminal_tab',
    description: CLOSE_TERMINAL_TAB_DESCRIPTION,
    shortDescription: 'Close a terminal tab',
  },
  {
    name: 'spawn_subagents',
    description: SPAWN_SUBAGENTS_DESCRIPTION,
    shortDescription: 'Fan out to concurrent child agents',
  },
  {
    name: 'create_or_edit',
    description: CREATE_OR_EDIT_DESCRIPTION,
    shortDescription: 'Create or edit a file',
  },
  {
    name: 'write_file',
    description: WRITE_FILE_TOOL_DESCRIPTION,
    shortDescription: 'Write a full file (replace contents)',
  },
  {
    name: 'edit_file',
    description: EDIT_FILE_TOOL_DESCRIPTION,
    shortDescription: 'Edit a file by replacing an exact string',
  },
  { name: 'skill', description: SKILL_DESCRIPTION, shortDescription: 'Load a skill for task guidance' },
  { name: 'create_skill', description: CREATE_SKILL_DESCRIPTION, shortDescription: 'Create a new skill' },
  { name: 'wait', description: WAIT_TOOL_DESCRIPTION, shortDescription: 'Pause for a fixed duration' },
  {
    name: 'wait_terminal_idle',
    description: WAIT_TERMINAL_IDLE_DESCRIPTION,
    shortDescription: 'Wait for terminal output to stabilize',
  },
  {
    name: 'copy_between_tabs',
    description: COPY_BETWEEN_TABS_DESCRIPTION,
    defaultEnabled: false,
    experimental: true,
  },
  {
    name: 'read_file_transfer_status',
    description: READ_FILE_TRANSFER_STATUS_DESCRIPTION,
    defaultEnabled: false,
    experimental: true,
  },
  {
    name: 'manage_ssh_connection',
    description: MANAGE_SSH_CONNECTION_DESCRIPTION,
    shortDescription: 'Manage SSH connections',
  },
  {
    name: 'manage_winrm_connection',
    description: MANAGE_WINRM_CONNECTION_DESCRIPTION,
    shortDescription: 'Manage WinRM connections',
  },
  {
    name: 'manage_serial_connection',
    description: MANAGE_SERIAL_CONNECTION_DESCRIPTION,
    shortDescription: 'Manage serial connections',
  },
  {
    name: 'list_session_logs',
    description: LIST_SESSION_LOGS_DESCRIPTION,
    shortDescription: 'List recorded sessions',
  },
  {
    name: 'read_session_log',
    description: READ_SESSION_LOG_DESCRIPTION,
    shortDescription: 'Read a session log',
  },
  {
    name: 'search_session_logs',
    description: SEARCH_SESSION_LOGS_DESCRIPTION,
    shortDescription: 'Search session logs',
  },
  {
    name: 'get_run_ledger',
    description: GET_RUN_LEDGER_DESCRIPTION,
    shortDescription: 'Query agent run audit ledger',
  },
  {
    name: 'ops_experiment',
    description: OPS_EXPERIMENT_DESCRIPTION,
    shortDescription: 'Hypothesis + probe before mutations',
  },
  { name: 'manage_goal', description: MANAGE_GOAL_DESCRIPTION, shortDescription: 'Persistent session goals' },
  {
    name: 'estate_facts',
    description: ESTATE_FACTS_DESCRIPTION,
    shortDescription: 'Estate snapshot by connection name',
  },
  {
    name: 'run_fleet_command',
    description: RUN_FLEET_COMMAND_DESCRIPTION,
    shortDescription: 'Run a command on multiple terminals',
  },
  {
    name: 'plan_graph',
    description: PLAN_GRAPH_DESCRIPTION,
    shortDescription: 'Plan + validate a tool-call graph',
  },
  {
    name: 'run_graph',
    description: RUN_GRAPH_DESCRIPTION,
    shortDescription: 'Execute a tool-call graph (parallel + joins)',
  },
  {
    name: 'collect_facts',
    description: COLLECT_FACTS_DESCRIPTION,
    shortDescription: 'Inventory terminal tabs',
  },
  {
    name: 'probe_connectivity',
    description: PROBE_CONNECTIVITY_DESCRIPTION,
    shortDescription: 'Probe SSH reachability',
  },
  {
    name: 'manage_device_memory',
    description: MANAGE_DEVICE_MEMORY_DESCRIPTION,
    shortDescription: 'Per-host memory and incidents',
  },
  {
    name: 'manage_script',
    description: MANAGE_SCRIPT_DESCRIPTION,
    shortDescription: 'Manage reusable scripts',
  },
  {
    name: 'manage_group',
    description: MANAGE_GROUP_DESCRIPTION,
    shortDescription: 'Manage connection groups',
  },
  {
    name: 'manage_scheduled_task',
    description: MANAGE_SCHEDULED_TASK_DESCRIPTION,
    shortDescription: 'Manage cron tasks',
  },
  {
    name: 'manage_template',
    description: MANAGE_TEMPLATE_DESCRIPTION,
    shortDescription: 'Manage Jinja templates',
  },
  { name: 'import_putty', description: IMPORT_PUTTY_DESCRIPTION, shortDescription: 'Import PuTTY sessions' },
  { name: 'manage_playbook', description: MANAGE_PLAYBOOK_DESCRIPTION, shortDescription: 'Manage playbooks' },
  { name: 'run_playbook', description: RUN_PLAYBOOK_DESCRIPTION, shortDescription: 'Execute a playbook' },
  {
    name: 'manage_change',
    description: MANAGE_CHANGE_DESCRIPTION,
    shortDescription: 'Drive MOP changes (plan/approve/run)',
  },
  {
    name: 'manage_trigger',
    description: MANAGE_TRIGGER_DESCRIPTION,
    shortDescription: 'Manage event triggers',
  },
  { name: 'get_metrics', description: GET_METRICS_DESCRIPTION, shortDescription: 'Read host metrics' },
  { name: 'manage_secret', description: MANAGE_SECRET_DESCRIPTION },
  { name: 'manage_oncall', description: MANAGE_ONCALL_DESCRIPTION },
  { name: 'get_cost', description: GET_COST_DESCRIPTION },
  { name: 'manage_recording', description: MANAGE_RECORDING_DESCRIPTION },
  { name: 'manage_gitops', description: MANAGE_GITOPS_DESCRIPTION },
  { name: 'manage_playbook_version', description: MANAGE_PLAYBOOK_VERSION_DESCRIPTION },
  { name: 'get_cloud_inventory', description: GET_CLOUD_INVENTORY_DESCRIPTION },
  { name: 'get_live_dashboard', description: GET_LIVE_DASHBOARD_DESCRIPTION },
  { name: 'get_monitor_status', description: GET_MONITOR_STATUS_DESCRIPTION },
  { name: 'list_gateway_methods', description: LIST_GATEWAY_METHODS_DESCRIPTION },
  {
    name: 'ingest_apm_spans',
    description: INGEST_APM_SPANS_DESCRIPTION,
    shortDescription: 'Ingest APM trace spans',
  },
  { name: 'get_apm_summary', description: GET_APM_SUMMARY_DESCRIPTION },
  { name: 'ingest_dem_beacon', description: INGEST_DEM_BEACON_DESCRIPTION },
  { name: 'get_dem_summary', description: GET_DEM_SUMMARY_DESCRIPTION },
  { name: 'collect_infra', description: COLLECT_INFRA_DESCRIPTION },
  { name: 'manage_etw', description: MANAGE_ETW_DESCRIPTION },
  {
    name: 'manage_incident',
    description: MANAGE_INCIDENT_DESCRIPTION,
    shortDescription: 'Incident bundles (INC-*)',
  },
  {
    name: 'manage_collab',
    description: MANAGE_COLLAB_DESCRIPTION,
    shortDescription: 'Two-operator presence',
  },
  {
    name: 'manage_jump_path',
    description: MANAGE_JUMP_PATH_DESCRIPTION,
    shortDescription: 'Jump paths + break-glass',
  },
  {
    name: 'manage_approval',
    description: MANAGE_APPROVAL_DESCRIPTION,
    shortDescription: 'HITL approval queue',
  },
  {
    name: 'snapshot_output',
    description: SNAPSHOT_OUTPUT_DESCRIPTION,
    shortDescription: 'Output snapshots + diff',
  },
  {
    name: 'replay_agent_run',
    description: REPLAY_AGENT_RUN_DESCRIPTION,
    shortDescription: 'Replay agent runs',
  },
  {
    name: 'plan_offline_join',
    description: PLAN_OFFLINE_JOIN_DESCRIPTION,
    shortDescription: 'Offline domain join',
  },
  { name: 'net_device', description: NET_DEVICE_DESCRIPTION, shortDescription: 'Network device helpers' },
] as const satisfies readonly BuiltInToolInfo[];

export type BuiltInToolName = (typeof CATALOGUE)[number]['name'];

/** Every built-in tool that the user can switch, in the order in which the settings list them. */
export const BUILTIN_TOOL_INFO: readonly BuiltInToolInfo[] = CATALOGUE;

/** Some of the built-in tools, to be asked about whatever name a model calls. */
export function toolSet(names: readonly BuiltInToolName[]): ReadonlySet<string> {
  return new Set(names);
}

const DESCRIPTIONS: ReadonlyMap<string, string> = new Map(
  BUILTIN_TOOL_INFO.map(({ name, description }) => [name, description]),
);

/** The catalogue's description of a tool, empty for a name that is not in it. */
export function getBuiltInToolDescription(toolName: string): string {
  return DESCRIPTIONS.get(toolName) ?? '';
}
