import type { ClusterHealth } from '@tovrel/shared/observability/observability.ts';
import { sum } from '@tovrel/shared/util/statistics.ts';
import { present } from '../../util/present.ts';
import type { PodStatus } from './podListing.ts';

const CRASH_LOOP_RESTARTS = 5;

export interface NodeStatus {
  ready: boolean;
}

export function podUnhealthy({ ready, phase, restarts }: PodStatus): boolean {
  return !ready || phase === 'Failed' || phase === 'Unknown' || restarts >= CRASH_LOOP_RESTARTS;
}

export function clusterHealth(
  context: string,
  pods: readonly PodStatus[],
  nodes: readonly NodeStatus[],
): ClusterHealth {
  return present({
    context,
    totalPods: pods.length,
    runningPods: pods.filter(({ phase }) => phase === 'Running').length,
    notReadyPods: pods.filter(({ ready }) => !ready).length,
    crashLoopPods: pods.filter(isCrashLooping).length,
    totalRestarts: sum(pods.map(({ restarts }) => restarts)),
    nodesReady: nodes.filter(({ ready }) => ready).length,
    nodesTotal: nodes.length,
    cpuUsagePercentOfLimit: percentOfLimit(pods, 'cpuMillicores', 'cpuLimitMillicores'),
    memUsagePercentOfLimit: percentOfLimit(pods, 'memMiB', 'memLimitMiB'),
  });
}

function isCrashLooping({ phase, restarts }: PodStatus): boolean {
  return restarts >= CRASH_LOOP_RESTARTS || (phase === 'Unknown' && restarts > 0);
}

/** Over the pods that tell both their use and their limit. */
function percentOfLimit(
  pods: readonly PodStatus[],
  use: 'cpuMillicores' | 'memMiB',
  limit: 'cpuLimitMillicores' | 'memLimitMiB',
): number | undefined {
  const limited = pods.filter((pod) => pod[use] !== undefined && (pod[limit] ?? 0) > 0);
  if (limited.length === 0) return undefined;
  return (100 * sum(limited.map((pod) => pod[use]!))) / sum(limited.map((pod) => pod[limit]!));
}
