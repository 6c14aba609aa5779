/*
 * Decides from the merged state which step comes next. While `pendingToolCalls` holds a call, its
 * first entry picks the tool node, so a tool step has to take finished calls off the list or the
 * same node is chosen again until the step limit. Once the list is empty after a tool, the model
 * is asked again.
 */
import { randomUUID } from 'node:crypto';
import type { ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import {
  isBuiltInToolEnabled,
  isFileMutationToolName,
  resolveBuiltInToolCapabilityName,
} from '@tovrel/shared/tools/toolCapabilities.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { endedInEmptyToolCallFinish } from '../../AgentHelper/utils/streaming/streamedResponse.ts';
import type { AgentRun } from './AgentRun.ts';
import type { AgentState } from './AgentState.ts';

const log = logger('AgentService_v2');

export type NodeName =
  | 'startup_message_builder'
  | 'token_pruner_runtime'
  | 'model_request'
  | 'batch_toolcall_executor'
  | 'task_completion_guard'
  | 'tools'
  | 'command_tools'
  | 'file_tools'
  | 'read_file'
  | 'mcp_tools'
  | 'final_output';

/** Chooses the step behind a finished one; nothing ends the run. */
export type Route = (state: AgentState, run: AgentRun) => NodeName | undefined;

export const routeModelOutput: Route = ({ messages, pendingToolCalls }, run) => {
  const switches = run.runtime.settings?.tools?.builtIn;
  // Searches the whole batch, not just its head: with `read_file` first and a disabled tool
  // second, neither runs.
  const disabled = pendingToolCalls.find(({ name }) => !isBuiltInToolEnabled(name, switches));
  if (disabled) {
    const { name } = disabled;
    log.warn(
      `LLM tried to call disabled tool: ${name} (capability=${resolveBuiltInToolCapabilityName(name)})`,
    );
    run.publish({
      type: 'alert',
      messageId: `disabled-tool-${randomUUID()}`,
      message: `The agent has stopped: it called the tool "${name}", which is switched off in the settings.`,
      level: 'warning',
    });
    return 'final_output';
  }
  const [next] = pendingToolCalls;
  if (next) return findToolNode(next, run);
  // The audit is skipped for an answer that broke off in an empty tool call, even when the guard
  // is on.
  const isMalformed = endedInEmptyToolCallFinish(messages.at(-1));
  return isMalformed || !run.flags.taskFinishGuardEnabled ? 'final_output' : 'task_completion_guard';
};

export const routeAfterToolCall: Route = ({ pendingToolCalls: [next] }, run) =>
  next ? findToolNode(next, run) : 'token_pruner_runtime';

export const routeCompletionGuardOutput: Route = ({ completionGuardDecision }) =>
  completionGuardDecision === 'continue' ? 'token_pruner_runtime' : 'final_output';

/**
 * The decision stays in the state until a step replaces it, so 'end' must stand there for the run
 * to finish.
 */
export const routeFinalOutput: Route = ({ completionGuardDecision }) =>
  completionGuardDecision === 'continue' ? 'token_pruner_runtime' : undefined;

function findToolNode({ name }: ChatToolCall, { runtime }: AgentRun): NodeName {
  // The first match wins: the two skill names are settled before the MCP lookup, and a name the
  // MCP service claims never reaches the built-in checks below.
  if (name === 'skill' || name === 'create_skill') return 'tools';
  if (runtime.services.mcpToolService.isMcpToolName(name)) return 'mcp_tools';
  if (name === 'exec_command') return 'command_tools';
  if (isFileMutationToolName(name)) return 'file_tools';
  return name === 'read_file' ? 'read_file' : 'tools';
}
