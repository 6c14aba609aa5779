import type { ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import { toolSet } from '../../AgentHelper/catalogue/builtInToolInfo.ts';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { toolImplementations } from '../../AgentHelper/toolImplementations.ts';
import type { PluginTools } from '../PluginTools.ts';
import { parseToolArguments, type RawToolCall } from './toolBatches.ts';

/** Tools that also run in batches and tool graphs, where nobody validates their arguments for them. */
const DISPATCHED_TOOL_NAMES = toolSet([
  'read_terminal_tab',
  'read_command_output',
  'list_session_logs',
  'read_session_log',
  'search_session_logs',
  'get_run_ledger',
  'ops_experiment',
  'manage_goal',
  'estate_facts',
  'manage_incident',
  'manage_collab',
  'manage_jump_path',
  'manage_approval',
  'snapshot_output',
  'replay_agent_run',
  'plan_offline_join',
  'net_device',
  'get_metrics',
  'get_live_dashboard',
  'get_monitor_status',
  'get_cloud_inventory',
  'get_apm_summary',
  'get_dem_summary',
  'get_cost',
  'list_gateway_methods',
  'manage_secret',
  'manage_oncall',
  'manage_gitops',
  'manage_playbook_version',
  'collect_facts',
  'run_fleet_command',
  'plan_graph',
  'run_graph',
]);

/** Runs one call and answers its result text; a failure of the tool is the caller's. */
export async function executeToolByName(
  toolCall: RawToolCall & { name: string },
  context: ToolExecutionContext,
  pluginTools: PluginTools,
): Promise<string> {
  const { name } = toolCall;
  const args = parseToolArguments(toolCall.args);
  const tool = DISPATCHED_TOOL_NAMES.has(name) ? toolImplementations[name] : undefined;
  if (tool) return tool.run(args, context);
  if (pluginTools.has(name)) return pluginTools.run(name, args);
  return `Tool "${name}" is not supported in parallel execution mode.`;
}

export function isDispatchedByName({ name }: Pick<ChatToolCall, 'name'>, pluginTools: PluginTools): boolean {
  return DISPATCHED_TOOL_NAMES.has(name) || pluginTools.has(name);
}
