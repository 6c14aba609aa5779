import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { abortIfNeeded } from '../../../../util/async/abort.ts';
import { withTimeLimit } from '../../../../util/async/withTimeLimit.ts';
import type { GraphToolExecutor, ToolExecutionContext } from '../../ToolExecutionContext.ts';
import type { GraphNode, GraphPlan } from './planGraph.ts';

const GRAPH_NODE_TIMEOUT_MS = 120_000;
/** What the report shows of each result, in characters; later nodes get all of it. */
const MAX_OUTPUT_LENGTH = 1500;
/** How an answer begins that says why a tool could not do its work. */
const SAYS_FAILURE = /^(?:Error: |Failed to |Playbook "[^\n]*" (?:FAILED|could not run))/;

interface NodeOutcome {
  id: string;
  status: 'ok' | 'failed' | 'skipped';
  output: string;
}

/** Runs the nodes in the order of the plan and answers a report of them. */
export async function runGraph(
  nodes: readonly GraphNode[],
  { batches, maxParallel }: GraphPlan,
  context: ToolExecutionContext,
  executor: GraphToolExecutor,
): Promise<string> {
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  const outcomes = new Map<string, NodeOutcome>();
  const results = new Map<string, string>();
  const questions = new TurnQueue();
  const isLost = (id: string) => outcomes.get(id)?.status !== 'ok';
  let isAborted = false;

  for (const batch of batches) {
    const runnable: GraphNode[] = [];
    for (const id of batch) {
      const node = nodesById.get(id)!;
      if (!node.dependsOn?.some(isLost)) runnable.push(node);
      else outcomes.set(id, { id, status: 'skipped', output: 'A dependency failed or was skipped.' });
    }
    for (let start = 0; start < runnable.length && !isAborted; start += maxParallel) {
      abortIfNeeded(context.signal);
      const group = runnable.slice(start, start + maxParallel);
      const ended = await Promise.all(
        group.map((node) => runNode(node, results, context, executor, questions)),
      );
      for (const outcome of ended) {
        outcomes.set(outcome.id, outcome);
        if (outcome.status === 'ok') results.set(outcome.id, outcome.output);
        else isAborted ||= nodesById.get(outcome.id)!.critical === true;
      }
    }
    if (isAborted) break;
  }
  return report([...outcomes.values()], isAborted);
}

/** A node fails when its tool does, may not act, or reports a failure. */
async function runNode(
  { id, tool: name, args }: GraphNode,
  results: ReadonlyMap<string, string>,
  context: ToolExecutionContext,
  executor: GraphToolExecutor,
  questions: TurnQueue,
): Promise<NodeOutcome> {
  const over = new AbortController();
  let hasFailed = false;
  try {
    const call = executor.executeToolByName(
      { name, args: resolveNodeArgs(args, results) },
      watched(context, questions, over.signal, () => {
        hasFailed = true;
      }),
    );
    const message = `node timeout ${GRAPH_NODE_TIMEOUT_MS}ms`;
    const output = await withTimeLimit(call, GRAPH_NODE_TIMEOUT_MS, message);
    return { id, status: hasFailed || SAYS_FAILURE.test(output) ? 'failed' : 'ok', output };
  } catch (error) {
    return { id, status: 'failed', output: messageOf(error) };
  } finally {
    over.abort();
  }
}

/** As in a playbook, a command whose exit code was not seen has not succeeded. */
function isFailure(event: AgentEvent): boolean {
  switch (event.type) {
    case 'command_finished':
      return !event.isNowait && (event.exitCode !== 0 || event.unseen !== undefined);
    case 'file_edit':
      return event.action === 'error';
    case 'file_read':
      return event.level === 'warning';
    default:
      return false;
  }
}

/**
 * Hears what a node's tool reports and what it may not do. The user is asked about one command of the graph at a time, and
 * about none of a node that is over: what the report calls failed must not start later.
 */
function watched(
  context: ToolExecutionContext,
  questions: TurnQueue,
  over: AbortSignal,
  onFailure: () => void,
): ToolExecutionContext {
  const policy = context.commandPolicyService;
  return {
    ...context,
    sendEvent: (sessionId, event) => {
      if (isFailure(event)) onFailure();
      context.sendEvent(sessionId, event);
    },
    commandPolicyService: {
      evaluate: async (...line) => {
        const decision = await policy.evaluate(...line);
        if (decision === 'deny') onFailure();
        return decision;
      },
      requestApproval: async (request) => {
        const signal = request.signal ? AbortSignal.any([request.signal, over]) : over;
        const isApproved = await questions.run(() => policy.requestApproval({ ...request, signal }));
        if (!isApproved) onFailure();
        return isApproved;
      },
    },
  };
}

/** Puts the results of earlier nodes in the place of their names in double braces, as they are. */
export function resolveNodeArgs(
  args: Readonly<Record<string, unknown>>,
  results: ReadonlyMap<string, string>,
): Record<string, unknown> {
  const fillIn = (text: string) =>
    text.replaceAll(/\{\{([\w-]+)\}\}/g, (placeholder, id) => results.get(id) ?? placeholder);
  return Object.fromEntries(
    Object.entries(args).map(([name, value]) => [name, typeof value === 'string' ? fillIn(value) : value]),
  );
}

function report(outcomes: readonly NodeOutcome[], isAborted: boolean): string {
  const count = (status: NodeOutcome['status']) =>
    outcomes.filter((outcome) => outcome.status === status).length;
  const [ok, failed, skipped] = [count('ok'), count('failed'), count('skipped')];
  const aborted = isAborted ? ' aborted="critical-node-failed"' : '';
  const sections = outcomes.map(
    ({ id, status, output }) => `### ${id} [${status.toUpperCase()}]\n${truncate(output) || '(no output)'}`,
  );
  const closing = isAborted
    ? ' — ABORTED because a critical node failed; remaining nodes were not run.'
    : '. Node results are addressable as {{nodeId}} in subsequent calls.';
  return [
    `<graph_results nodes="${outcomes.length}" ok="${ok}" failed="${failed}" skipped="${skipped}"${aborted}>`,
    sections.join('\n\n'),
    '</graph_results>',
    '',
    `Graph finished: ${ok} ok, ${failed} failed, ${skipped} skipped${closing}`,
  ].join('\n');
}

function truncate(text: string): string {
  const excess = text.length - MAX_OUTPUT_LENGTH;
  return excess > 0 ? `${text.slice(0, MAX_OUTPUT_LENGTH)}…[truncated ${excess} chars]` : text;
}
