import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createReadStream, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { CloudProvider } from '@tovrel/shared/settings/settings.ts';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { CloudInventory } from '../../../cloud/CloudInventory.ts';
import { cloudFetchers } from '../../../cloud/cloudFetchers.ts';
import { InfraMonitor } from '../../../infra/InfraMonitor.ts';
import type { ObservabilityHandle } from '../../../observability/createObservability.ts';
import { getCloudInventory } from './estateTools.ts';
import { collectInfra } from './telemetryTools.ts';

const NOT_COLLECTED = /^infra collect failed \(kubectl or cluster unavailable\): kubectl /;
const NOT_SYNCED = /^Synced 0 resources, 1 account error\(s\)\.$/;
const PROGRAMS: [program: string, limitMs: number, provider?: CloudProvider][] = [
  ['aws', 60_000, 'aws'],
  ['gcloud', 60_000, 'gcp'],
  ['az', 60_000, 'azure'],
  ['kubectl', 30_000],
];

/** Calls the tool that runs the provider's program, or kubectl. */
function callTool(provider: CloudProvider | undefined, signal?: AbortSignal): Promise<string> {
  const cloud = new CloudInventory(cloudFetchers({ readAccounts: () => [], resolveSecret: () => undefined }));
  const observability = { cloud, infraMonitor: new InfraMonitor() } as ObservabilityHandle;
  const { context } = createToolContext(createTerminalService(), { observability, signal });
  if (!provider) return collectInfra.run({}, context);
  cloud.addAccount({ provider, accountId: '1' });
  return getCloudInventory.run({ action: 'sync' }, context);
}

test('what runs on this machine is judged as it runs, and of the cluster that was asked for', async (t) => {
  const runs = join(temporaryDirectory(t), 'runs');
  const print = `echo "$(basename "$0") $*" >> '${runs}'; echo []`;
  writeFileSync(runs, '');
  const listing = 'NAMESPACE NAME READY STATUS RESTARTS AGE\nshop web 1/1 Running 0 1d';
  programsOnPath(t, { aws: print, gcloud: print, kubectl: `${print}; echo '${listing}'` });
  const readAccounts = () => [
    { id: 'a', provider: 'aws' as const, accountId: '1', name: 'a', enabled: true, region: 'eu-west-1' },
  ];
  const cloud = new CloudInventory(cloudFetchers({ readAccounts, resolveSecret: () => undefined }));
  cloud.addAccount({ provider: 'aws', accountId: '1' });
  cloud.addAccount({ provider: 'gcp', accountId: "it's" });
  const observability = { cloud, infraMonitor: new InfraMonitor() } as ObservabilityHandle;
  const asked: [command: string, place?: string][] = [];
  let isAllowed = false;
  const { context } = createToolContext(createTerminalService(), {
    observability,
    commandPolicyService: {
      evaluate: async () => 'ask',
      requestApproval: async ({ command, tabName }) => {
        asked.push([command, tabName]);
        return isAllowed;
      },
    },
  });
  const callAll = async () => [
    await collectInfra.run({ context: 'prod' }, context),
    await getCloudInventory.run({ action: 'sync' }, context),
  ];
  const commands = [
    'kubectl get pods -A --context=prod',
    "aws ec2 describe-instances --output json --region eu-west-1\ngcloud compute instances list --format json --project 'it'\\''s'",
  ];
  assert.deepEqual(
    await callAll(),
    commands.map((command) => `User rejected command: ${command}`),
  );
  assert.deepEqual(
    asked,
    commands.map((command) => [command, 'this machine']),
  );
  assert.equal(readFileSync(runs, 'utf8'), '');

  isAllowed = true;
  assert.deepEqual(await callAll(), [
    'k8s prod: 1 pods, 0 not-ready, 0 CrashLoopBackOff.',
    'Synced 0 resources.',
  ]);
  assert.equal(readFileSync(runs, 'utf8'), `${commands.join('\n').replace("'it'\\''s'", "it's")}\n`);
  // What is handed over and what is known already runs nothing.
  await collectInfra.run({ kubectlJson: listing }, context);
  await getCloudInventory.run({ action: 'summary' }, context);
  assert.equal(asked.length, 4);
});

/** A launcher whose child hangs. Only that child holds the pipe, which therefore ends when it does. */
function hangingProgram(t: TestContext, program: string) {
  const pipe = join(temporaryDirectory(t), 'pipe');
  execFileSync('mkfifo', [pipe]);
  programsOnPath(t, { [program]: `trap '' TERM; (echo up; exec sleep 600) > '${pipe}' & wait` });
  const lifeline = createReadStream(pipe);
  return { started: once(lifeline, 'data'), ended: once(lifeline, 'end') };
}

for (const [program, limitMs, provider] of PROGRAMS) {
  const failure = provider ? NOT_SYNCED : NOT_COLLECTED;

  test(`${program} that fails, crashes or floods is told as a failure`, async (t) => {
    for (const script of ['echo []; exit 1', 'echo []; kill -9 $$', 'yes']) {
      await t.test(script, async (t) => {
        programsOnPath(t, { [program]: script });
        assert.match(await callTool(provider), failure);
      });
    }
  });

  test(`${program} that hangs is ended at its limit, with what it has started`, async (t) => {
    const { started, ended } = hangingProgram(t, program);
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const answer = callTool(provider);
    await started;
    t.mock.timers.tick(limitMs);
    assert.match(await answer, failure);
    await ended;
  });

  test(`${program} ends with the run that is stopped`, async (t) => {
    const { started, ended } = hangingProgram(t, program);
    const run = new AbortController();
    const answer = callTool(provider, run.signal);
    await started;
    run.abort();
    await assert.rejects(answer, { name: 'AbortError' });
    await ended;
  });
}
