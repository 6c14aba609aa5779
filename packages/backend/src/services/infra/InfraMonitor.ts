import type { ClusterHealth } from '@tovrel/shared/observability/observability.ts';
import { requireShortText } from '../../util/text/requireShortText.ts';
import { clusterHealth, type NodeStatus, podUnhealthy } from './clusterHealth.ts';
import type { PodStatus } from './podListing.ts';

/** Callers name the contexts freely, and nothing else removes one. */
const MAX_CLUSTERS = 1000;

export interface InstanceState {
  id: string;
  state: string;
  statusOk?: boolean;
}

/** The latest health of each Kubernetes cluster and the latest state of each cloud instance. */
export class InfraMonitor {
  readonly #clusters = new Map<string, ClusterHealth>();
  readonly #instances = new Map<string, InstanceState>();

  recordCluster(context: string, pods: readonly PodStatus[], nodes: readonly NodeStatus[]): ClusterHealth {
    requireShortText(context, 'The cluster context');
    if (this.#clusters.size >= MAX_CLUSTERS && !this.#clusters.has(context)) {
      throw new Error(`Cluster ${context} is not recorded: ${MAX_CLUSTERS} clusters are known already.`);
    }
    const health = clusterHealth(context, pods, nodes);
    this.#clusters.set(context, health);
    return health;
  }

  cluster(context: string): ClusterHealth | undefined {
    return this.#clusters.get(context);
  }

  /** In the order in which they were first recorded. */
  clusters_(): ClusterHealth[] {
    return [...this.#clusters.values()];
  }

  unhealthyPods(pods: readonly PodStatus[]): PodStatus[] {
    return pods.filter(podUnhealthy);
  }

  recordInstance(instance: InstanceState): void {
    this.#instances.set(instance.id, instance);
  }

  instance(id: string): InstanceState | undefined {
    return this.#instances.get(id);
  }

  unhealthyInstances(): InstanceState[] {
    return [...this.#instances.values()].filter(
      ({ state, statusOk }) => statusOk === false || /stopped|terminated|failed/i.test(state),
    );
  }

  clear(): void {
    this.#clusters.clear();
    this.#instances.clear();
  }
}
