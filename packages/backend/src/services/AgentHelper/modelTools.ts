import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import type { z } from 'zod';
import type { BuiltInToolName } from './catalogue/builtInToolInfo.ts';
import { getBuiltInToolDescription } from './catalogue/builtInToolInfo.ts';
import { toolImplementations } from './toolImplementations.ts';
import { editFileSchema, writeFileSchema } from './tools/edit_tools.ts';
import { readFileSchema } from './tools/read_tools.ts';
import { buildSkillToolDescription, createSkillSchema, skillToolSchema } from './tools/skill_tools.ts';
import { execCommandSchema } from './tools/terminal_tools.ts';
import type { ReadFileSupport } from './utils/client/modelConfig.ts';
import { toParameters } from './utils/functionTool.ts';

/** The order in which the model reads its tools. */
const MODEL_TOOL_NAMES: readonly BuiltInToolName[] = [
  'exec_command',
  'read_terminal_tab',
  'read_command_output',
  'read_file',
  'write_stdin',
  'reconnect_terminal_tab',
  'open_terminal_tab',
  'close_terminal_tab',
  'spawn_subagents',
  'write_file',
  'edit_file',
  'skill',
  'create_skill',
  'wait',
  'wait_terminal_idle',
  'copy_between_tabs',
  'read_file_transfer_status',
  'manage_ssh_connection',
  'manage_winrm_connection',
  'manage_serial_connection',
  'list_session_logs',
  'read_session_log',
  'search_session_logs',
  'get_run_ledger',
  'ops_experiment',
  'manage_goal',
  'estate_facts',
  'run_fleet_command',
  'plan_graph',
  'run_graph',
  'collect_facts',
  'probe_connectivity',
  'manage_device_memory',
  'manage_script',
  'manage_group',
  'manage_scheduled_task',
  'manage_template',
  'manage_playbook',
  'run_playbook',
  'manage_change',
  'manage_trigger',
  'import_putty',
  'get_metrics',
  'manage_secret',
  'manage_oncall',
  'get_cost',
  'manage_recording',
  'manage_gitops',
  'manage_playbook_version',
  'get_cloud_inventory',
  'get_monitor_status',
  'get_live_dashboard',
  'list_gateway_methods',
  'ingest_apm_spans',
  'get_apm_summary',
  'ingest_dem_beacon',
  'get_dem_summary',
  'collect_infra',
  'manage_etw',
  'manage_incident',
  'manage_collab',
  'manage_jump_path',
  'manage_approval',
  'snapshot_output',
  'replay_agent_run',
  'plan_offline_join',
  'net_device',
];

/** The tools that the runtime runs in steps of their own. */
const STEP_SCHEMAS: Partial<Record<BuiltInToolName, z.ZodType>> = {
  exec_command: execCommandSchema,
  read_file: readFileSchema,
  write_file: writeFileSchema,
  edit_file: editFileSchema,
  skill: skillToolSchema,
  create_skill: createSkillSchema,
};

/** The built-in tools in function-calling form. Every call answers new records, so the caller may change them. */
export function buildToolsForModel(readFileSupport: ReadFileSupport): FunctionTool[] {
  const descriptions: Partial<Record<BuiltInToolName, string>> = {
    read_file: buildReadFileDescription(readFileSupport),
    // Holds the place of the skills that are enabled when the model is asked.
    skill: buildSkillToolDescription(),
  };
  return MODEL_TOOL_NAMES.map((name) => {
    const schema = STEP_SCHEMAS[name] ?? toolImplementations[name]!.schema;
    const description = descriptions[name] ?? getBuiltInToolDescription(name);
    return { type: 'function', function: { name, description, parameters: toParameters(schema) } };
  });
}

export function buildReadFileDescription({ image }: ReadFileSupport): string {
  return [
    'Prefer this tool for reading files; turn to other means only for a file that it cannot read.',
    'Read large files in chunks with `offset` and `limit`.',
    'The tool reads a file from a specific terminal tab. It supports every common text file, and:',
    'PDF: Supported',
    `Image: ${image ? 'Supported PNG/JPG/JPEG/GIF/WEBP' : 'Not supported'}`,
  ].join('\n');
}
