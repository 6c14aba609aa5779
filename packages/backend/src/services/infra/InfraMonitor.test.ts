import assert from 'node:assert/strict';
import { test } from 'node:test';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { InfraMonitor } from './InfraMonitor.ts';
import { readPodPayload, runPodListing } from './podListing.ts';

const WARNING = `E1226 12:00:00.123 4242 memcache.go:265] couldn't get resource list for metrics.k8s.io/v1beta1`;
const TABLE = `${WARNING}
NAMESPACE     NAME     READY   STATUS             RESTARTS     AGE
kube-system   dns      1/1     Running            0            9d\r
shop          cart     0/1     CrashLoopBackOff   7 (2m ago)   3h
shop          web      1/2     Running            0            3h
shop          job      0/1     Completed          0            3h
shop          shaky    1/1     Running            5            3h
No resources found.`;

test("kubectl's table becomes the health of the cluster, which keeps its place", async (t) => {
  programsOnPath(t, { kubectl: `[ "$*" = "get pods -A" ] && echo "${TABLE}"` });
  const pods = readPodPayload(await runPodListing());
  const monitor = new InfraMonitor();
  for (const context of ['prod', 'test']) monitor.recordCluster(context, [], []);
  monitor.recordCluster('prod', pods, [{ ready: true }, { ready: false }]);
  assert.deepEqual(monitor.clusters_()[0], {
    context: 'prod',
    totalPods: 5,
    runningPods: 3,
    notReadyPods: 3,
    crashLoopPods: 2,
    totalRestarts: 12,
    nodesReady: 1,
    nodesTotal: 2,
  });
  assert.deepEqual(
    monitor.unhealthyPods(pods).map(({ name }) => name),
    ['cart', 'web', 'job', 'shaky'],
  );
  const measured = [
    { ...pods[0]!, cpuMillicores: 50, cpuLimitMillicores: 200 },
    { ...pods[1]!, cpuMillicores: 900 },
  ];
  assert.equal(monitor.recordCluster('prod', measured, []).cpuUsagePercentOfLimit, 25);
});

test('a table without namespaces and a JSON list give the same pods, and anything else is refused', () => {
  const containerStatuses = [
    { ready: true, restartCount: 1 },
    { ready: true, restartCount: 2 },
  ];
  const items = [
    { metadata: { name: 'web' }, status: { phase: 'Running', containerStatuses } },
    { status: { phase: 'Running' } },
  ];
  const pods = [
    { name: 'web', namespace: 'default', phase: 'Running', restarts: 3, ready: true },
    { name: 'pod', namespace: 'default', phase: 'Running', restarts: 0, ready: false },
  ];
  assert.deepEqual(readPodPayload({ items }), pods);
  assert.deepEqual(readPodPayload(`${WARNING}\n${JSON.stringify({ items }, null, 4)}\n`), pods);
  assert.deepEqual(
    readPodPayload('NAME READY STATUS RESTARTS AGE\nweb 2/2 Running 3 1d\npod 0/0 Running ? 1d'),
    pods,
  );
  for (const payload of [7, [], { items: 'x' }, { items: [null] }])
    assert.throws(() => readPodPayload(payload), /"items" list/);
});

test('an instance is unhealthy by its state or its status check', () => {
  const monitor = new InfraMonitor();
  for (const state of ['running', 'Stopped', 'terminated-by-user'])
    monitor.recordInstance({ id: state, state });
  monitor.recordInstance({ id: 'impaired', state: 'running', statusOk: false });
  assert.deepEqual(
    monitor.unhealthyInstances().map(({ id }) => id),
    ['Stopped', 'terminated-by-user', 'impaired'],
  );
});
