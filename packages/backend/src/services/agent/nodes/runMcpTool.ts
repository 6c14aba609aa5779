import { randomUUID } from 'node:crypto';
import type { ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isStop } from '../../../util/async/abort.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { createExecutionContext } from '../toolCalls/createExecutionContext.ts';
import { showForeignCall } from '../toolCalls/showForeignCall.ts';
import { createToolMessage } from '../toolCalls/toolMessages.ts';
import { stringifyToolResult } from '../toolCalls/toolResultText.ts';

/** Runs a tool of an MCP server, the next call of the batch. */
export async function runMcpTool(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const [call, ...pendingToolCalls] = state.pendingToolCalls;
  const { mcpToolService } = run.runtime.services;
  if (!call || !mcpToolService.isMcpToolName(call.name)) return {};
  const messageId = randomUUID();
  const context = createExecutionContext(run, messageId);
  const result = await showForeignCall(call.name, call.args, context, invoke(call, run));
  return { messages: createToolMessage(call, messageId, result), pendingToolCalls };
}

async function invoke({ name, args, error }: ChatToolCall, { runtime, signal }: AgentRun): Promise<string> {
  if (error) return error;
  const answer = await runtime.services.mcpToolService
    .invokeTool(name, args, signal)
    .catch((error: unknown) => {
      if (isStop(error, signal)) throw error;
      return messageOf(error);
    });
  return stringifyToolResult(answer);
}
