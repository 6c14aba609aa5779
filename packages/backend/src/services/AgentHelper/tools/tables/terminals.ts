import * as fleet from '../fleetTools.ts';
import * as graph from '../graphTools.ts';
import { manageSerialConnection, manageSerialConnectionSchema } from '../manageSerialConnection.ts';
import { manageSshConnection, manageSshConnectionSchema } from '../manageSshConnection.ts';
import { manageWinrmConnection, manageWinrmConnectionSchema } from '../manageWinrmConnection.ts';
import { probeConnectivity, probeConnectivitySchema } from '../probeConnectivity.ts';
import { spawnSubAgents, spawnSubAgentsSchema } from '../spawnSubAgents.ts';
import * as tabs from '../tabTools.ts';
import * as terminal from '../terminalTools.ts';
import * as transfer from '../transferTools.ts';
import * as waiting from '../waitTools.ts';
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
