import { planDag } from '../../../automation/playbooks/planDag.ts';

export const MAX_GRAPH_PARALLEL = 5;

/** One tool call of a graph. */
export interface GraphNode {
  id: string;
  tool: string;
  args: Record<string, unknown>;
  /** The nodes whose results it waits for. */
  dependsOn?: string[];
  /** Without this node the rest of the graph is pointless. */
  critical?: boolean;
}

export interface GraphPlan {
  /** Node ids in the order of execution. */
  batches: string[][];
  totalNodes: number;
  maxParallel: number;
  /** Nodes that wait for several others. */
  joins: string[];
  /** Nodes that wait for none. */
  roots: string[];
}

/** Orders the nodes; fails when they cannot be ordered. */
export function planGraph(nodes: readonly GraphNode[], maxParallel = MAX_GRAPH_PARALLEL): GraphPlan {
  const { batches } = planDag(nodes.map(({ id, dependsOn = [] }) => ({ id, name: id, dependsOn })));
  const idsWith = (matches: (dependencyCount: number) => boolean) =>
    nodes.flatMap(({ id, dependsOn = [] }) => (matches(dependsOn.length) ? [id] : []));
  return {
    batches: batches.map((batch) => batch.map((position) => nodes[position]!.id)),
    totalNodes: nodes.length,
    maxParallel: Math.min(maxParallel, MAX_GRAPH_PARALLEL),
    joins: idsWith((count) => count > 1),
    roots: idsWith((count) => count === 0),
  };
}

export function findDuplicateNodeIds(nodes: readonly Pick<GraphNode, 'id'>[]): string | undefined {
  const seen = new Set<string>();
  return nodes.find(({ id }) => seen.has(id) || !seen.add(id))?.id;
}
