import type { ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { toolSet } from '../../AgentHelper/catalogue/builtInToolInfo.ts';

/** Tools that change the tabs, the connections or the catalogue: the model must see the result before it goes on. */
const SINGLE_CALL_TOOL_BOUNDARY_NAMES = toolSet([
  'exec_command',
  'reconnect_terminal_tab',
  'open_terminal_tab',
  'close_terminal_tab',
  'probe_connectivity',
  'manage_ssh_connection',
  'manage_winrm_connection',
  'manage_serial_connection',
  'manage_group',
  'manage_device_memory',
  'manage_script',
  'manage_scheduled_task',
  'manage_template',
  'import_putty',
]);

/** Tools that only read, or that the agent uses mostly to read; the fleet tools spread over distinct tabs themselves. */
const PARALLEL_SAFE_TOOL_NAMES = toolSet([
  'read_file',
  'read_terminal_tab',
  'read_command_output',
  'list_session_logs',
  'read_session_log',
  'search_session_logs',
  'get_metrics',
  'get_live_dashboard',
  'get_monitor_status',
  'get_cloud_inventory',
  'get_apm_summary',
  'get_dem_summary',
  'get_cost',
  'get_run_ledger',
  'list_gateway_methods',
  'manage_secret',
  'manage_oncall',
  'manage_gitops',
  'manage_playbook_version',
  'collect_facts',
  'run_fleet_command',
]);

/** A call as a model delivers it: its arguments may be missing or a text, and what is wrong with them an error. */
export interface RawToolCall {
  id?: unknown;
  name?: unknown;
  args?: unknown;
  error?: unknown;
}

/** Chooses which calls of one answer run before the model is asked again. */
export function chooseToolCalls(toolCalls: readonly RawToolCall[]): ChatToolCall[] {
  const calls = reconcileToolCalls(toolCalls);
  if (calls.length > 1 && calls.some(({ name }) => SINGLE_CALL_TOOL_BOUNDARY_NAMES.has(name))) {
    return calls.slice(0, 1);
  }
  const skillCall = calls.find(({ name }) => name === 'skill');
  return skillCall ? [skillCall] : calls;
}

/** Drops calls without a name and repeated ones, and reads arguments that came as text. */
export function reconcileToolCalls(toolCalls: readonly RawToolCall[]): ChatToolCall[] {
  const seen = new Set<string>();
  const isNew = (key: string) => !seen.has(key) && seen.add(key) !== undefined;
  return toolCalls.flatMap((call): ChatToolCall[] => {
    if (!isPlainObject(call) || typeof call.name !== 'string' || call.name === '') return [];
    const { name, error } = call;
    const id = typeof call.id === 'string' ? call.id : '';
    const args = parseToolArguments(call.args);
    if (id && !isNew(`id:${id}`)) return [];
    if (!isNew(`${name}::${JSON.stringify(args)}`)) return [];
    return [{ id, name, args, type: 'tool_call', ...(typeof error === 'string' && { error }) }];
  });
}

/** Arguments that cannot be read are none: the tool then says what it misses. */
export function parseToolArguments(args: unknown): Record<string, unknown> {
  if (typeof args !== 'string') return asRecord(args);
  try {
    return asRecord(JSON.parse(args));
  } catch {
    return {};
  }
}

export function canRunInParallel(toolCalls: readonly ChatToolCall[]): boolean {
  if (toolCalls.length < 2) return false;
  if (!toolCalls.every(({ name }) => PARALLEL_SAFE_TOOL_NAMES.has(name))) return false;
  const terminals = toolCalls.map(({ args }) => args.terminalId || args.target).filter(Boolean);
  return new Set(terminals).size === terminals.length;
}

export function countFleetToolsInBatch(toolCalls: readonly ChatToolCall[]): number {
  return toolCalls.filter(({ name }) => name === 'run_fleet_command' || name === 'collect_facts').length;
}
