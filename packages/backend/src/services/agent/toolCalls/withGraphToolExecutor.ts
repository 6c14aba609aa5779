import { randomUUID } from 'node:crypto';
import { isBuiltInToolEnabled } from '@tovrel/shared/tools/toolCapabilities.ts';
import { findBuiltInTool } from '../../AgentHelper/catalogue/builtInToolInfo.ts';
import type { GraphToolExecutor, ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import { toolImplementations } from '../../AgentHelper/toolImplementations.ts';
import { readFileSchema, runReadFile } from '../../AgentHelper/tools/readFile.ts';
import { execCommandSchema, runCommand, runCommandNowait } from '../../AgentHelper/tools/terminalTools.ts';
import { validateToolArguments } from '../../AgentHelper/tools/validateToolArguments.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { showForeignCall } from './showForeignCall.ts';

type ToolCall = Parameters<GraphToolExecutor['executeToolByName']>[0];

/** Lets a tool graph run its nodes, each under the rules of a call of its own. */
export function withGraphToolExecutor(context: ToolExecutionContext, run: AgentRun): ToolExecutionContext {
  return {
    ...context,
    __graphToolExecutor: {
      executeToolByName: (call, nodeContext) => executeGraphNode(call, nodeContext, run),
    },
  };
}

/** Fails when the tool may not run, so that the node's dependents are not given a result that is none. */
async function executeGraphNode(
  call: ToolCall,
  context: ToolExecutionContext,
  { runtime, binding }: AgentRun,
): Promise<string> {
  const { name, args } = call;
  if (!isBuiltInToolEnabled(name, runtime.settings?.tools.builtIn)) {
    throw new Error(`Tool "${name}" is switched off in the settings.`);
  }
  // The chat view finds a node's block and its open question by this id.
  const ownContext = { ...context, messageId: randomUUID() };
  if (runtime.pluginTools.has(name)) {
    return showForeignCall(name, args, ownContext, runtime.pluginTools.run(name, args));
  }
  if (name === 'exec_command') {
    const command = validateToolArguments(execCommandSchema, args);
    return command.waitMode === 'nowait'
      ? runCommandNowait(command, ownContext)
      : runCommand(command, ownContext);
  }
  if (name === 'read_file') {
    const file = validateToolArguments(readFileSchema, args);
    const { resultText, imageMessage } = await runReadFile(file, ownContext, binding.readFileSupport);
    if (imageMessage) throw new Error('A tool graph cannot show an image: call read_file on its own.');
    return resultText;
  }
  const tool = toolImplementations[name];
  if (!tool || findBuiltInTool(name)?.inGraphs === false)
    throw new Error(`Tool "${name}" cannot run in a tool graph.`);
  return tool.run(validateToolArguments(tool.schema, args), ownContext);
}
