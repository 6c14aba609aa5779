import { randomUUID } from 'node:crypto';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { type ReadFileToolResult, readFileSchema, runReadFile } from '../../AgentHelper/tools/readFile.ts';
import { validateToolArguments } from '../../AgentHelper/tools/validateToolArguments.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { createExecutionContext } from '../toolCalls/createExecutionContext.ts';
import { createToolMessage, withMessageId } from '../toolCalls/toolMessages.ts';

/** Runs "read_file", the next call of the batch; a picture follows its result as something the user shows. */
export async function runReadFileTool(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const [call, ...pendingToolCalls] = state.pendingToolCalls;
  if (call?.name !== 'read_file') return {};
  const messageId = randomUUID();
  const context = createExecutionContext(run, messageId);
  const { resultText, meaningLessAIMessage, imageMessage } = await read(call.args, context, run);
  const messages = [...state.messages, createToolMessage(call, messageId, resultText)];
  if (meaningLessAIMessage && imageMessage) {
    messages.push(withMessageId(meaningLessAIMessage), withMessageId(imageMessage));
  }
  return { messages, pendingToolCalls };
}

async function read(
  args: Record<string, unknown>,
  context: ToolExecutionContext,
  { binding }: AgentRun,
): Promise<ReadFileToolResult> {
  try {
    return await runReadFile(validateToolArguments(readFileSchema, args), context, binding.readFileSupport);
  } catch (error) {
    const resultText = messageOf(error);
    context.sendEvent(context.sessionId, {
      type: 'file_read',
      messageId: context.messageId,
      level: 'warning',
      filePath: String(args.filePath || 'unknown file'),
      input: JSON.stringify(args),
      output: resultText,
    });
    return { resultText };
  }
}
