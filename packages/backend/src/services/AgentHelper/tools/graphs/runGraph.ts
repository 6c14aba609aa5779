import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { abortIfNeeded } from '../../../../util/async/abort.ts';
import { withTimeLimit } from '../../../../util/async/withTimeLimit.ts';
import { quoteCaptured } from '../../../automation/playbooks/quoteCaptured.ts';
import { type ShellKind, shellKindOf } from '../../../automation/targets/shellKind.ts';
import type { GraphToolExecutor, ToolExecutionContext } from '../../ToolExecutionContext.ts';
import type { GraphNode, GraphPlan } from './planGraph.ts';

const GRAPH_NODE_TIMEOUT_MS = 120_000;
/** What the report shows of each result, in characters; later nodes get all of it. */
const MAX_OUTPUT_LENGTH = 1500;
/** How an answer begins that says why a tool could not do its work. */
const SAYS_FAILURE = /^(?:Error: |Failed to |Playbook "[^\n]*" (?:FAILED|could not run))/;

const PLACEHOLDER = /\{\{([\w-]+)\}\}/g;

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
      { name, args: resolveNodeArgs(args, results, context) },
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

/** Puts the results of earlier nodes in the place of their names in double braces; into a command they go as data. */
function resolveNodeArgs(
  args: Readonly<Record<string, unknown>>,
  results: ReadonlyMap<string, string>,
  context: ToolExecutionContext,
): Record<string, unknown> {
  const fillIn = (name: string, value: unknown) => {
    if (typeof value !== 'string') return value;
    if (name === 'command') return fillCommand(value, results, shellsOf(args, context));
    return value.replaceAll(PLACEHOLDER, (placeholder, id) => results.get(id) ?? placeholder);
  };
  return Object.fromEntries(Object.entries(args).map(([name, value]) => [name, fillIn(name, value)]));
}

/** What a machine has printed must not run on the next one. Fails where no quoting is sure to keep it from that. */
function fillCommand(
  command: string,
  results: ReadonlyMap<string, string>,
  shells: readonly ShellKind[],
): string {
  let built = '';
  let position = 0;
  for (const { 0: placeholder, 1: id, index } of command.matchAll(PLACEHOLDER)) {
    const result = results.get(id!);
    if (result === undefined) continue;
    built += command.slice(position, index);
    position = index + placeholder.length;
    const rest = command.slice(position);
    const [word, ...others] = new Set(shells.map((shell) => quoteCaptured(result, built, shell, rest)));
    if (word === undefined || others.length > 0) {
      throw new Error(`The result of "${id}" cannot be inserted safely at its place in the command.`);
    }
    built += word;
  }
  return built + command.slice(position);
}

/** What reads a call's command: the shells of all tabs that it names. */
function shellsOf(
  { tabIdOrName, targets }: Readonly<Record<string, unknown>>,
  { terminalService }: ToolExecutionContext,
): ShellKind[] {
  const names = [tabIdOrName, targets].flat().filter((name) => typeof name === 'string');
  const tabs = names.flatMap((name) => terminalService.resolveTerminal(name).bestMatch ?? []);
  return tabs.length > 0 ? tabs.map(({ id }) => shellKindOf(terminalService, id)) : ['posix'];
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
