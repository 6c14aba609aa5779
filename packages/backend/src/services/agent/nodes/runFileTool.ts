import { randomUUID } from 'node:crypto';
import { type FileMutationToolName, isFileMutationToolName } from '@tovrel/shared/tools/toolCapabilities.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { z } from 'zod';
import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import {
  editFile,
  editFileSchema,
  writeAndEdit,
  writeAndEditSchema,
  writeFile,
  writeFileSchema,
} from '../../AgentHelper/tools/editTools.ts';
import { validateToolArguments } from '../../AgentHelper/tools/validateToolArguments.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import type { AgentState, AgentStateUpdate } from '../run/AgentState.ts';
import { createExecutionContext } from '../toolCalls/createExecutionContext.ts';
import { createToolMessage } from '../toolCalls/toolMessages.ts';

type FileTool = (args: unknown, context: ToolExecutionContext) => Promise<string>;

const FILE_TOOLS: Record<FileMutationToolName, FileTool> = {
  write_file: validated(writeFileSchema, writeFile),
  edit_file: validated(editFileSchema, editFile),
  create_or_edit: validated(writeAndEditSchema, writeAndEdit),
};

/** Runs a tool that changes files, the next call of the batch. */
export async function runFileTool(state: AgentState, run: AgentRun): Promise<AgentStateUpdate> {
  const [call, ...pendingToolCalls] = state.pendingToolCalls;
  if (!call || !isFileMutationToolName(call.name)) return {};
  const messageId = randomUUID();
  const context = createExecutionContext(run, messageId);
  context.listReadTexts = () =>
    state.messages.flatMap(({ type, data }) => (type === 'tool' ? String(data.content) : [])).reverse();
  const result = await FILE_TOOLS[call.name](call.args, context).catch(
    (error) => `Parameter validation or execution error for ${call.name}: ${messageOf(error)}`,
  );
  return { messages: createToolMessage(call, messageId, result), pendingToolCalls };
}

function validated<Schema extends z.ZodType>(
  schema: Schema,
  run: (args: z.output<Schema>, context: ToolExecutionContext) => Promise<string>,
): FileTool {
  return async (args, context) => run(validateToolArguments(schema, args), context);
}
