import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { z } from 'zod';
import { abortIfNeeded, isAbortError } from '../../../util/async/abort.ts';
import type { SubAgentBridge, ToolExecutionContext } from '../ToolExecutionContext.ts';
import {
  DEFAULT_SUB_AGENT_CONCURRENCY,
  MAX_SUB_AGENT_TASKS,
  MIN_SUB_AGENT_TIMEOUT_MS,
  renderSubAgentSummary,
  runSubAgents,
  type SubAgentTask,
  validateSubAgentSpec,
} from '../utils/subAgent.ts';
import { finishSubTool, startSubTool } from './toolEvents.ts';

export const spawnSubAgentsSchema = z.object({
  tasks: z
    .array(
      z.object({
        label: z.string().min(1).describe('Short label for reporting, for example "server-1"'),
        prompt: z.string().min(1).describe('The self-contained prompt for the child agent'),
      }),
    )
    .min(1)
    .max(MAX_SUB_AGENT_TASKS)
    .describe(`The tasks to fan out; each child gets its own session. At most ${MAX_SUB_AGENT_TASKS}.`),
  maxConcurrent: z
    .int()
    .min(1)
    .max(10)
    .optional()
    .describe(`The most children that run at the same time (${DEFAULT_SUB_AGENT_CONCURRENCY} by default)`),
  timeoutMs: z
    .int()
    .min(MIN_SUB_AGENT_TIMEOUT_MS)
    .optional()
    .describe('Time limit per child in milliseconds (300000, which is 5 minutes, by default)'),
});

/** Runs prompts side by side in sessions of their own, where the host can do that. */
export async function spawnSubAgents(
  args: z.infer<typeof spawnSubAgentsSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal, agentService } = context;
  abortIfNeeded(signal);
  startSubTool(context, {
    toolName: 'spawn_subagents',
    title: `Fan out ${args.tasks.length} sub-agent(s)`,
    hint: `concurrency ${args.maxConcurrent ?? DEFAULT_SUB_AGENT_CONCURRENCY}`,
    input: args,
  });
  const answer = await fanOut(args, agentService).catch((error) => {
    if (isAbortError(error)) throw error;
    return `Sub-agent fan-out failed: ${messageOf(error)}`;
  });
  return finishSubTool(context, answer);
}

async function fanOut(
  args: z.infer<typeof spawnSubAgentsSchema>,
  bridge: Partial<SubAgentBridge> | undefined,
): Promise<string> {
  const validation = validateSubAgentSpec(args);
  if (!validation.ok) return `Invalid sub-agent spec: ${validation.error}`;
  if (!isSubAgentBridge(bridge)) {
    return 'Sub-agent delegation is not available in this runtime (no agent service bridge).';
  }
  return renderSubAgentSummary(await runSubAgents(args, (task) => runChild(task, bridge)));
}

function isSubAgentBridge(bridge: Partial<SubAgentBridge> | undefined): bridge is SubAgentBridge {
  return typeof bridge?.startTask === 'function';
}

async function runChild({ prompt }: SubAgentTask, bridge: SubAgentBridge): Promise<string> {
  const { sessionId } = await bridge.createSession();
  const answer = await bridge.startTask({ sessionId, userInput: prompt });
  const output = isPlainObject(answer) ? (answer.answer ?? answer.output ?? answer) : answer;
  return typeof output === 'string' ? output : (JSON.stringify(output) ?? '');
}
