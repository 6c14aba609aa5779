import { randomUUID } from 'node:crypto';
import type { ChatMessage, ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { toolImplementations } from '../../AgentHelper/toolImplementations.ts';
import { validateToolArguments } from '../../AgentHelper/tools/validateToolArguments.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { createExecutionContext } from '../toolCalls/createExecutionContext.ts';
import { showForeignCall } from '../toolCalls/showForeignCall.ts';
import { canRunInParallel } from '../toolCalls/toolBatches.ts';
import { createToolMessage, trimInterruptedToolCallHistory } from '../toolCalls/toolMessages.ts';
import { withGraphToolExecutor } from '../toolCalls/withGraphToolExecutor.ts';
import { auditWriteStdin } from './auditWriteStdin.ts';
import { runCreateSkillCall, runSkillCall } from './skillCalls.ts';

/** Runs the next call that has no step of its own, or the whole batch when its calls only read. */
export async function runTools(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const { messages, pendingToolCalls } = state;
  if (canRunInParallel(pendingToolCalls)) {
    const results = await Promise.all(pendingToolCalls.map((call) => runBesideOthers(call, run)));
    return { messages: [...messages, ...results], pendingToolCalls: [] };
  }
  const [call, ...rest] = pendingToolCalls;
  if (!call) return {};

  let isInterrupted = false;
  const messageId = randomUUID();
  const context = createExecutionContext(run, messageId);
  context.dropFurtherCalls = () => {
    isInterrupted = true;
  };
  if (call.name === 'wait') context.markWaitInterruptedByQueuedInsertion = context.dropFurtherCalls;
  const result = await runToolCall(call, context, run, messages);
  // What it reads now may change what it wants of the other calls.
  if (isInterrupted) trimInterruptedToolCallHistory(messages, call);
  return {
    messages: createToolMessage(call, messageId, result),
    pendingToolCalls: isInterrupted ? [] : rest,
  };
}

async function runBesideOthers(call: ChatToolCall, run: AgentRun): Promise<ChatMessage> {
  const messageId = randomUUID();
  const context = createExecutionContext(run, messageId);
  const { schema, run: runTool } = toolImplementations[call.name]!;
  const result = await Promise.try(() => runTool(validateToolArguments(schema, call.args), context)).catch(
    (error) => `Parallel execution error for ${call.name}: ${messageOf(error)}`,
  );
  return createToolMessage(call, messageId, result);
}

async function runToolCall(
  call: ChatToolCall,
  context: ToolExecutionContext,
  run: AgentRun,
  history: readonly ChatMessage[],
): Promise<string> {
  const { name, args, error } = call;
  if (name === 'skill') return runSkillCall(args, context, run.runtime.services.skillService);
  if (name === 'create_skill') return runCreateSkillCall(args, context, run.runtime.services.skillService);
  const tool = toolImplementations[name];
  if (!tool) {
    if (!run.runtime.pluginTools.has(name))
      return `Tool "${name}" is not supported. Call a tool by its exact name, such as exec_command.`;
    return showForeignCall(name, args, context, runPluginTool(call, run));
  }

  try {
    // Without its arguments a tool might do more than the model meant, such as look at every host.
    if (error) throw new Error(error);
    const validArgs = validateToolArguments(tool.schema, args);
    if (name === 'write_stdin') {
      const refusal = await auditWriteStdin(validArgs, context, run, history);
      if (refusal !== undefined) return refusal;
    }
    return await tool.run(validArgs, name === 'run_graph' ? withGraphToolExecutor(context, run) : context);
  } catch (error) {
    // Also a stop of the run, which sees it by its signal.
    return `Parameter validation error for ${name}: ${messageOf(error)}`;
  }
}

async function runPluginTool({ name, args, error }: ChatToolCall, { runtime }: AgentRun): Promise<string> {
  try {
    if (error) throw new Error(error);
    return await runtime.pluginTools.run(name, args);
  } catch (error) {
    return `Plugin tool "${name}" error: ${messageOf(error)}`;
  }
}
