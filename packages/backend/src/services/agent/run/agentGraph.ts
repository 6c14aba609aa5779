/*
 * Wires the steps of a run into a table that pairs a node name with its work and with the function
 * that picks its successor. `runAgentGraph` enters at `FIRST_NODE`, merges what a step answers
 * into the state and only then asks the route, so a route already sees that step's changes. No
 * route leads back to the startup step; further rounds re-enter at `token_pruner_runtime`. Only
 * `final_output` can have no successor, which ends the loop.
 */
import { buildStartupMessage } from '../nodes/buildStartupMessage.ts';
import { finishOutput } from '../nodes/finishOutput.ts';
import { guardCompletion } from '../nodes/guardCompletion.ts';
import { manageTokens } from '../nodes/manageTokens.ts';
import { prepareToolBatch } from '../nodes/prepareToolBatch.ts';
import { requestModel } from '../nodes/requestModel.ts';
import { runCommandTool } from '../nodes/runCommandTool.ts';
import { runFileTool } from '../nodes/runFileTool.ts';
import { runMcpTool } from '../nodes/runMcpTool.ts';
import { runReadFileTool } from '../nodes/runReadFileTool.ts';
import { runTools } from '../nodes/runTools.ts';
import type { AgentRun } from './AgentRun.ts';
import type { AgentState, AgentStateUpdate } from './AgentState.ts';
import {
  type NodeName,
  type Route,
  routeAfterToolCall,
  routeCompletionGuardOutput,
  routeFinalOutput,
  routeModelOutput,
} from './routing.ts';

/**
 * A step hands on state by what it returns. When it throws, nothing is merged and `run.messages`
 * stays as the step before left it.
 */
export interface AgentGraphNode {
  /** Does the step's work and answers what changes. */
  step: (state: AgentState, run: AgentRun) => AgentStateUpdate | Promise<AgentStateUpdate>;
  route: Route;
}

/**
 * Makes a route for steps with a single successor, whatever the state holds.
 */
const to =
  (name: NodeName): Route =>
  () =>
    name;

export const FIRST_NODE: NodeName = 'startup_message_builder';

/** One pass: keep the context in bounds, ask the model, run the tools it calls; an answer without calls may end it. */
export const AGENT_GRAPH: Readonly<Record<NodeName, AgentGraphNode>> = {
  startup_message_builder: { step: buildStartupMessage, route: to('token_pruner_runtime') },
  token_pruner_runtime: { step: manageTokens, route: to('model_request') },
  model_request: { step: requestModel, route: to('batch_toolcall_executor') },
  batch_toolcall_executor: { step: prepareToolBatch, route: routeModelOutput },
  task_completion_guard: { step: guardCompletion, route: routeCompletionGuardOutput },
  tools: { step: runTools, route: routeAfterToolCall },
  command_tools: { step: runCommandTool, route: routeAfterToolCall },
  file_tools: { step: runFileTool, route: routeAfterToolCall },
  read_file: { step: runReadFileTool, route: routeAfterToolCall },
  mcp_tools: { step: runMcpTool, route: routeAfterToolCall },
  final_output: { step: finishOutput, route: routeFinalOutput },
};
