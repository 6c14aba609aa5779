import { manageSshConnection, manageSshConnectionSchema } from '../connection_tools.ts';
import * as transfer from '../file_transfer_tools.ts';
import * as fleet from '../fleet_tools.ts';
import * as graph from '../graph_tools.ts';
import { probeConnectivity, probeConnectivitySchema } from '../probeConnectivity.ts';
import { manageSerialConnection, manageSerialConnectionSchema } from '../serial_connection_tools.ts';
import { spawnSubAgents, spawnSubAgentsSchema } from '../subAgent_tools.ts';
import * as tabs from '../tab_tools.ts';
import * as terminal from '../terminal_tools.ts';
import * as waiting from '../wait_tools.ts';
import { manageWinrmConnection, manageWinrmConnectionSchema } from '../winrm_connection_tools.ts';
import { implement, type ToolTable } from './ToolTable.ts';

/** The tools for tabs, for saved connections and for work over many tabs. */
export const terminalTools = {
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
} satisfies ToolTable;
