import type { FileMutationToolName } from '@tovrel/shared/tools/tool_capabilities.ts';
import type { BuiltInToolName } from './catalogue/builtInToolInfo.ts';
import { manageSshConnection, manageSshConnectionSchema } from './tools/connection_tools.ts';
import * as transfer from './tools/file_transfer_tools.ts';
import * as fleet from './tools/fleet_tools.ts';
import * as graph from './tools/graph_tools.ts';
import { probeConnectivity, probeConnectivitySchema } from './tools/probeConnectivity.ts';
import { manageSerialConnection, manageSerialConnectionSchema } from './tools/serial_connection_tools.ts';
import { spawnSubAgents, spawnSubAgentsSchema } from './tools/subAgent_tools.ts';
import * as tabs from './tools/tab_tools.ts';
import { automationTools } from './tools/tables/automation.ts';
import { observabilityTools } from './tools/tables/observability.ts';
import { operationsTools } from './tools/tables/operations.ts';
import { type BuiltInTool, implement } from './tools/tables/ToolTable.ts';
import * as terminal from './tools/terminal_tools.ts';
import * as waiting from './tools/wait_tools.ts';
import { manageWinrmConnection, manageWinrmConnectionSchema } from './tools/winrm_connection_tools.ts';

/** These run in steps of their own. */
type StepToolName = FileMutationToolName | 'exec_command' | 'read_file' | 'skill' | 'create_skill';

/** How the other tools of the catalogue are carried out, by the name that the model calls. */
export const toolImplementations: Readonly<Record<string, BuiltInTool>> = {
  read_terminal_tab: implement(terminal.readTerminalTabSchema, terminal.readTerminalTab),
  read_command_output: implement(terminal.readCommandOutputSchema, terminal.readCommandOutput),
  write_stdin: implement(terminal.writeStdinSchema, terminal.writeStdin),
  wait: implement(waiting.waitSchema, waiting.wait),
  wait_terminal_idle: implement(waiting.waitTerminalIdleSchema, waiting.waitTerminalIdle),
  copy_between_tabs: implement(transfer.copyBetweenTabsSchema, transfer.copyBetweenTabs),
  read_file_transfer_status: implement(
    transfer.readFileTransferStatusSchema,
    transfer.readFileTransferStatus,
  ),
  open_terminal_tab: implement(tabs.openTerminalTabSchema, tabs.openTerminalTab),
  reconnect_terminal_tab: implement(tabs.reconnectTerminalTabSchema, tabs.reconnectTerminalTab),
  close_terminal_tab: implement(tabs.closeTerminalTabSchema, tabs.closeTerminalTab),
  run_fleet_command: implement(fleet.runFleetCommandSchema, fleet.runFleetCommand),
  collect_facts: implement(fleet.collectFactsSchema, fleet.collectFacts),
  probe_connectivity: implement(probeConnectivitySchema, probeConnectivity),
  plan_graph: implement(graph.planGraphSchema, graph.planGraphTool),
  run_graph: implement(graph.runGraphSchema, graph.runGraphTool),
  spawn_subagents: implement(spawnSubAgentsSchema, spawnSubAgents),
  manage_ssh_connection: implement(manageSshConnectionSchema, manageSshConnection),
  manage_winrm_connection: implement(manageWinrmConnectionSchema, manageWinrmConnection),
  manage_serial_connection: implement(manageSerialConnectionSchema, manageSerialConnection),
  ...automationTools,
  ...operationsTools,
  ...observabilityTools,
} satisfies Record<Exclude<BuiltInToolName, StepToolName>, BuiltInTool>;
