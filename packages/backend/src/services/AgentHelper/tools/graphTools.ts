import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import {
  findDuplicateNodeIds,
  type GraphNode,
  type GraphPlan,
  MAX_GRAPH_PARALLEL,
  planGraph,
} from './graphs/planGraph.ts';
import { runGraph } from './graphs/runGraph.ts';

const MAX_GRAPH_NODES = 25;

export const graphNodeSchema = z.object({
  id: z.string().min(1).max(64).describe('Unique node id, for example "check-web1"'),
  tool: z
    .string()
    .min(1)
    .describe(
      'The tool to call for this node, such as exec_command, read_file, run_fleet_command or get_metrics',
    ),
  args: z
    .looseObject({})
    .describe(
      "The arguments of the tool. {{nodeId}} placeholders inside string values are replaced with that node's result text before the call.",
    ),
  dependsOn: z
    .array(z.string().min(1))
    .optional()
    .describe(
      'The node ids that this node waits for. Left out or empty: a root that runs at once. Several ids make a JOIN that waits for all of them.',
    ),
  critical: z
    .boolean()
    .optional()
    .describe(
      'When true (default false), a failure of this node aborts the whole graph; other failures stop only the dependents.',
    ),
});

const nodes = z.array(graphNodeSchema).min(1).max(MAX_GRAPH_NODES);
const maxParallel = z
  .int()
  .min(1)
  .max(MAX_GRAPH_PARALLEL)
  .default(MAX_GRAPH_PARALLEL)
  .describe('The most nodes that run at once');

export const planGraphSchema = z.object({
  nodes,
  maxParallel,
  dryRun: z
    .boolean()
    .optional()
    .describe(
      'When true (the default), only validate and return the plan without executing. ALWAYS review the plan before running.',
    ),
});

export const runGraphSchema = z.object({
  nodes,
  maxParallel,
  dryRun: z
    .boolean()
    .default(false)
    .describe(
      'When true, validate and return the plan without executing. Default false: run_graph executes.',
    ),
});

/** Answers the order in which a graph would run, or why it cannot. */
export async function planGraphTool(args: z.output<typeof planGraphSchema>): Promise<string> {
  const { nodes, maxParallel } = args;
  const plan = tryToPlan(nodes, maxParallel);
  if ('refusal' in plan) return plan.refusal;
  if ('problem' in plan) return `Graph invalid: ${plan.problem}\nFix the nodes/dependsOn and re-plan.`;
  const list = (ids: readonly string[]) => ids.join(', ') || '(none)';
  return [
    `Graph plan (validated, ${plan.totalNodes} nodes):`,
    ...plan.batches.map((batch, index) => `  batch ${index}: ${batch.join(', ')}`),
    `roots: ${list(plan.roots)}`,
    `joins (fan-in): ${list(plan.joins)}`,
    `max parallel: ${plan.maxParallel}`,
    '',
    'The plan is valid — no cycles, all dependsOn references resolve. Batches run in order; nodes within a batch run in parallel. ' +
      'Run it with run_graph (the same nodes), or adjust and re-plan.',
  ].join('\n');
}

/** Runs a graph of tool calls and answers what became of each. */
export async function runGraphTool(
  args: z.output<typeof runGraphSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { nodes, maxParallel, dryRun } = args;
  if (dryRun) return planGraphTool({ nodes, maxParallel });
  const plan = tryToPlan(nodes, maxParallel);
  if ('refusal' in plan) return plan.refusal;
  if ('problem' in plan) {
    return `Graph invalid: ${plan.problem.replace(/^Step "/, 'Node "')}\nNothing was executed.`;
  }
  const executor = context.__graphToolExecutor;
  if (!executor) {
    return 'Graph executor is not wired in this runtime. Use plan_graph to validate, and report this as a bug.';
  }
  return runGraph(nodes, plan, context, executor);
}

function tryToPlan(
  nodes: readonly GraphNode[],
  maxParallel: number,
): GraphPlan | { refusal: string } | { problem: string } {
  const duplicate = findDuplicateNodeIds(nodes);
  if (duplicate !== undefined) return { refusal: `Graph rejected: duplicate node id "${duplicate}".` };
  try {
    return planGraph(nodes, maxParallel);
  } catch (error) {
    return { problem: messageOf(error) };
  }
}
